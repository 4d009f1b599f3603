/*
 * Times Envelope::from_json and Envelope::to_json on one sample message, which is built on the
 * first call and then shared. Reading works on JSON written before the loop, so that just the
 * parsing counts.
 */
#include "core/envelope.h"

#include "core/verify.h"

#include <benchmark/benchmark.h>

/// How many envelopes one thread reads and writes per second.
namespace velmo {

namespace {

/// A chat message of about 2 KB, as it is sent in a group.
const Envelope& message() {
    static const auto envelope = [] {
        auto message = Envelope::make(EnvelopeType::Text);
        message.conv = "g:mIMtTgeKhBlIW9mA";
        message.name = "Anna Şahin";
        message.reply = "Y0xGZ3dwRkVz4k1B";
        message.mentions = {"o7Ck3VbKkZrkzH0wYV2n3Q", "T1mYv9bqSXmG5Jr7c0d3-w"};
        message.sig = std::string(86, 's');
        message.spk = std::string(43, 'k');
        message.text = "";
        // The line takes 38 bytes in UTF-8, so the loop stops after 43 lines, at 1634 bytes. Its
        // quotes and line breaks have to be escaped in JSON, which is part of the work measured.
        while (message.text->size() < 1600)
            *message.text += "Das Grün der Wiese, \"heute\" gesehen.\n";
        return message;
    }();
    return envelope;
}

void report(benchmark::State& state, std::size_t size) {
    state.SetItemsProcessed(state.iterations());
    state.SetBytesProcessed(state.iterations() * size);
}

void read_envelope(benchmark::State& state) {
    const auto json = message().to_json();
    for (auto _ : state)
        VERIFY(Envelope::from_json(bytes_of(json)));
    report(state, json.size());
}

void write_envelope(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(message().to_json());
    report(state, message().to_json().size());
}

BENCHMARK(read_envelope);
BENCHMARK(write_envelope);

} // namespace

} // namespace velmo
