#include "app/content/chat_readers.h"

#include "app/locale/texts.h"

#include <QStringList>

#include <algorithm>

namespace velmo {
namespace {

constexpr int most_faces = 4;

QString name_of(const MessageReceipts::Person& person) {
    const QString name = one_line(person.name);
    return name.isEmpty() ? "Unknown" : name;
}

} // namespace

QVariantList ChatReaders::faces() const {
    QVariantList faces;
    for (const auto* people : {&receipts().read, &receipts().delivered}) {
        for (const auto& person : *people) {
            if (faces.size() < most_faces)
                faces.append(QVariant::fromValue(ChatReader{.account = QString::fromStdString(person.account),
                                                            .name = name_of(person),
                                                            .has_read = people == &receipts().read}));
        }
    }
    return faces;
}

int ChatReaders::more() const {
    return std::max(static_cast<int>(receipts().read.size() + receipts().delivered.size()) - most_faces, 0);
}

QVariantList ChatReaders::groups() const {
    const std::pair<const char*, const std::vector<MessageReceipts::Person>*> everybody[] = {
        {"Read", &receipts().read}, {"Delivered", &receipts().delivered}, {"Not yet", &receipts().waiting}};
    QVariantList groups;
    for (const auto& [label, people] : everybody) {
        QStringList names;
        for (const auto& person : *people)
            names += in_its_own_direction(name_of(person));
        if (!names.isEmpty())
            groups.append(QVariant::fromValue(ChatReaderGroup{.label = label, .names = names.join(", ")}));
    }
    return groups;
}

} // namespace velmo
