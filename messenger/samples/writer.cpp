#include "messenger/samples/writer.h"

#include <map>

namespace velmo::samples {
namespace {

using Words = std::vector<std::string_view>;

const Words replies{"ok",
                    "Ok 👍",
                    "haha",
                    "Yes!",
                    "no idea",
                    "On my way",
                    "thanks ❤️",
                    "😂😂",
                    "👍",
                    "Sure",
                    "sounds good",
                    "really??",
                    "Good night",
                    "Morning ☀️",
                    "See you there",
                    "Done.",
                    "same here",
                    "wait, what",
                    "🎉🎉🎉",
                    "Call you back",
                    "danke dir!",
                    "à tout à l'heure",
                    "çok güzel",
                    "спасибо!",
                    "תודה רבה",
                    "شكرا جزيلا",
                    "ありがとう",
                    "genau"};

const Words patterns{
    "Shall we meet at the {place} {time}?",
    "I left my {thing} at your place.",
    "Did you hear back from {person}?",
    "{person} says hello, by the way.",
    "The {food} was amazing, we should go there again {time}.",
    "Can you bring the {thing}? I'll take care of the {food}.",
    "My train is {number} minutes late, please start without me.",
    "They moved the appointment with Dr. {name}, it's {time} now.",
    "I've just walked past the {place} and thought of you 😄",
    "Don't forget: {time}, {name}straße {number}, third floor.",
    "{person} found a {thing} for {number} euros, almost new.",
    "What was the name of that {adjective} film we saw with {person}?",
    "It's {adjective} here, {number} degrees and no wind at all.",
    "I'm still at work, the {adjective} meeting with {name} & Partner never ends...",
    "Could you send me the address of the {place} in {name}?",
    "The kids want {food} again. Every. Single. Day.",
    "Have a look: https://www.{name}.example/{thing}/{number}",
    "Honestly, I think {person} was right about the {thing}.",
    "We need: {food}, {food}, {food} and something for {person}.",
    "Happy birthday!! 🎂 Hope you have a {adjective} day and lots of {food}",
    "The {thing} broke {time}, just when {person} wanted to use it",
    "I booked two tickets for {name} at the {place}, row {number}.",
    "No problem, then we'll do it {time}.",
    "Who is coming {time}? So far: {person}, {person} and me",
    "Ich bin um {number} nach am {place}, wartest du kurz?",
    "Hast du den Schlüssel für {person} dabei?",
    "On se retrouve devant le {place}, d'accord ?",
    "Remember {name}? She is moving to {name} {time}.",
    "The new neighbour plays the trumpet. It's {adjective}.",
    "My invoice number is {number}{number}-{number}, the amount is {number},{number} €",
};

const std::map<std::string_view, Words> vocabulary{
    {"place", {"station",       "library",  "harbour", "market",  "old bridge", "bakery",  "pool",
               "cinema",        "museum",   "park",    "office",  "airport",    "theatre", "Bahnhof",
               "climbing hall", "car park", "café",    "stadium", "playground", "beach",   "town hall"}},
    {"time",
     {"tonight", "tomorrow morning", "on Friday", "next week", "after lunch", "at half past six",
      "around nine", "on Saturday afternoon", "in ten minutes", "before the holidays", "on Monday", "later",
      "the day after tomorrow", "in March", "during the break", "at noon"}},
    {"thing", {"bike",   "umbrella", "charger", "recipe", "contract", "suitcase", "drill",      "tent",
               "jacket", "guitar",   "camera",  "ladder", "passport", "sofa",     "headphones", "book",
               "parcel", "map",      "lamp",    "boat",   "blanket",  "scarf",    "fridge",     "keyboard"}},
    {"food",
     {"pancakes", "lasagne", "ramen",    "dumplings",   "salad",   "bread",     "cheesecake", "curry",
      "soup",     "falafel", "noodles",  "ice cream",   "risotto", "apple pie", "sushi",      "pizza",
      "coffee",   "grapes",  "tomatoes", "Käsespätzle", "börek",   "baguette",  "honey",      "olives"}},
    {"person",
     {"Marta", "my sister", "the neighbour", "Jonas", "your dad", "Ayşe", "the landlord", "Noor", "Grandma",
      "Tomasz", "the teacher", "Léa", "my boss", "Kenji", "Olga", "everybody"}},
    {"adjective",
     {"lovely", "terrible", "strange", "quiet", "beautiful", "boring", "wonderful", "endless", "sunny",
      "funny", "expensive", "cosy", "unbelievable", "perfect", "loud", "tiny"}},
};

const Words first_names{"Anna",    "Ben",   "Chiara", "David", "Elif",  "Finn",  "Greta", "Hassan",
                        "Ines",    "Jakob", "Kim",    "Lucía", "Max",   "Nadia", "Oskar", "Paula",
                        "Quentin", "Rosa",  "Samuel", "Thảo",  "Umut",  "Vera",  "Wanda", "Xenia",
                        "Yusuf",   "Zoé",   "Анна",   "דוד",   "Søren", "Þóra"};

const Words emojis{"👍", "❤️", "😂", "😮", "😢", "🎉", "🔥", "👀"};

} // namespace

std::string_view Writer::pick(const std::vector<std::string_view>& words) {
    return words[static_cast<std::size_t>(below(static_cast<int>(words.size())))];
}

std::string Writer::message() {
    if (now_and_then(20))
        return std::string(pick(replies));
    int sentences = 1;
    while (now_and_then(sentences < 4 ? 35 : 80) && sentences < 25)
        ++sentences;
    auto text = sentence();
    while (--sentences > 0)
        text += (now_and_then(10) ? "\n" : " ") + sentence();
    return text;
}

std::string Writer::full_name() {
    std::string name(pick(first_names));
    return now_and_then(80) ? name + " " + rare_name() : name + " " + std::string(emoji());
}

std::string_view Writer::emoji() { return pick(emojis); }

std::string Writer::sentence() { return fill_in(pick(patterns)); }

std::string Writer::fill_in(std::string_view pattern) {
    std::string text;
    for (;;) {
        const auto open = pattern.find('{');
        text += pattern.substr(0, open);
        if (open == std::string_view::npos)
            return text;
        const auto close = pattern.find('}', open);
        text += word(pattern.substr(open + 1, close - open - 1));
        pattern.remove_prefix(close + 1);
    }
}

std::string Writer::word(std::string_view kind) {
    if (kind == "number")
        return std::to_string(2 + below(now_and_then(30) ? 5000 : 58));
    if (kind == "name")
        return rare_name();
    return std::string(pick(vocabulary.at(kind)));
}

std::string Writer::rare_name() {
    static const Words beginnings{"Lin", "Ber", "Hol", "Mar", "Stein", "Ro",
                                  "Kal", "Wes", "Al",  "Fre", "Tor",   "Sal"};
    static const Words middles{"den", "ga", "ter", "vi", "lo", "sen", "mi", "ra", "ke", "bau", "no", "dal"};
    static const Words ends{"berg", "mann", "son",  "ova", "etti", "ez",
                            "feld", "ski",  "thal", "eau", "oğlu", "wood"};
    auto name = std::string(pick(beginnings)) + std::string(pick(middles));
    if (now_and_then(40))
        name += pick(middles);
    return name += pick(ends);
}

} // namespace velmo::samples
