#include "app/content/text_parts.h"

#include <QStringList>
#include <gtest/gtest.h>

namespace velmo {
namespace {

QStringList cut_out(const QString& text, const std::vector<TextPart>& parts) {
    QStringList found;
    for (const TextPart& part : parts)
        found += text.sliced(part.start, part.length);
    return found;
}

} // namespace

TEST(TextParts, LinksEndWhereTheSentenceGoesOn) {
    const std::pair<QString, QStringList> cases[] = {
        {"See https://velmo.example/a?b=c.", {"https://velmo.example/a?b=c"}},
        {"(http://a.example/x), \"www.b.example\"!", {"http://a.example/x", "www.b.example"}},
        {"שלום https://velmo.example/ש 👍", {"https://velmo.example/ש"}},
        {"one\nwww.a.example\ntwo", {"www.a.example"}},
        {"链接：https://velmo.example/中国，谢谢", {"https://velmo.example/中国"}},
        {"看www.a.example。", {"www.a.example"}},
        {"打开www.a.example看看", {"www.a.example"}},
        {"https://예시.한국/a길 https://a.example에서", {"https://예시.한국/a길", "https://a.example"}},
        {"انظر https://a.example/a، و https://a.example/b؟", {"https://a.example/a", "https://a.example/b"}},
        {"„https://a.example/a“ «https://a.example/b».", {"https://a.example/a", "https://a.example/b"}},
        {"ดูที่https://a.example/ไทย www.a.exampleครับ", {"https://a.example/ไทย", "www.a.example"}},
        {"https://a.example/a،ثم “https://a.example/b”와", {"https://a.example/a", "https://a.example/b"}},
        {"သို့https://a.example။ ទៅwww.a.exampleបាន", {"https://a.example", "www.a.example"}},
        {"👉https://a.example/a ➡️www.a.example", {"https://a.example/a", "www.a.example"}},
        {"https://a.example/צה״ל https://a.example/A–B’s",
         {"https://a.example/צה״ל", "https://a.example/A–B’s"}},
        {"(https://a.example/Velmo_(bird)), [www.a.example/b[1]]",
         {"https://a.example/Velmo_(bird)", "www.a.example/b[1]"}},
        {"xhttps://velmo.example éhttps://velmo.example", {}},
        {"HTTPS://VELMO.EXAMPLE ftp://a.example mailto:a@b.example", {}},
        {"https:// https://... www.abcd", {}},
        {"www.abcde", {"www.abcde"}},
        // This looked like "https://velmo.example/moc.live", but opened live.com.
        {"https://live.com/\u202Eelpmaxe.omlev//:sptth", {"https://live.com/"}},
        {"\u202E https://live.com/elpmaxe.omlev//:sptth", {}},
        {"https://a.example\u2067/b.example\u2069", {"https://a.example"}},
    };
    for (const auto& [text, links] : cases)
        EXPECT_EQ(cut_out(text, find_links(text)), links) << qUtf8Printable(text);
}

TEST(TextParts, MatchesKeepTheirPlaceBehindWideCharacters) {
    const QString text = "👩‍🚀 Café ﬁne ÉCLAIR";
    EXPECT_EQ(cut_out(text, find_matches(text, "cafe")), QStringList("Café"));
    EXPECT_EQ(cut_out(text, find_matches(text, "éclair")), QStringList("ÉCLAIR"));
    EXPECT_EQ(cut_out(text, find_matches(text, "e")), QStringList({"é", "e", "É"}));
    EXPECT_EQ(find_matches(text, ""), std::vector<TextPart>());
}

} // namespace velmo
