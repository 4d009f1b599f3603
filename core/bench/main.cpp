// './dev bench core' runs every benchmark of this folder.
#include <benchmark/benchmark.h>

BENCHMARK_MAIN();
