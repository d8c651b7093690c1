// The x87 unit beside this processor's own one and beside SoftFloat alone, all on the same work.
//
// Each benchmark runs the three in turn and compares their best times, so that its ratios hold
// whatever else the machine does:
//   slower_than_host       our time over that of the processor's x87 instructions
//   faster_than_softfloat  the time of SoftFloat alone over ours

#include <benchmark/benchmark.h>

#include <algorithm>
#include <bit>
#include <chrono>
#include <cmath>
#include <limits>
#include <random>
#include <type_traits>
#include <vector>

#include "runtime/x87/arith.h"
#include "runtime/x87/fast_run.h"
#include "runtime/x87/state.h"

namespace {

using namespace recomp::x87;

// Runs the same pseudorandom doubles through the emulated unit, through it again with
// g_softfloat_only set, and through inline assembly. Operation and Function wrap one instruction
// in its loads and its store, EachPair repeats that over 1024 pairs, and Compare times the passes
// and derives the counters. MatrixTimesVector hands Compare whole sequences of instructions
// instead. One State serves all rounds of a benchmark, so each piece of work must leave its
// register stack as deep as it found it.
constexpr uint16_t kDoubles = 0x27F;  // 53 bits, to nearest: what guest threads start with
constexpr int kCount = 1024;

uint64_t Bits(double d) {
  return std::bit_cast<uint64_t>(d);
}

std::vector<double> Numbers(unsigned seed, int count = kCount) {
  // A fixed seed gives the same numbers in each run, and different seeds keep the two operands
  // apart.
  std::mt19937_64 random(seed);
  std::uniform_real_distribution<double> distribution(-100, 100);
  std::vector<double> numbers(count);
  std::generate(numbers.begin(), numbers.end(), [&] { return distribution(random); });
  return numbers;
}

template <class Work>
void Measure(double& best, Work& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  // Disturbances can only add time, so the shortest pass is the closest to the true cost.
  best = std::min(best, time.count());
}

// Each of the three does the same `items` pieces of work. `soft` is null where ours is made of
// SoftFloat's operations.
template <class Ours, class Soft, class Host>
void Compare(benchmark::State& state, uint16_t cw, int items, Ours ours, Soft soft, Host host) {
  // Any measured time is below infinity. Where there is no `soft`, soft_time stays infinite, and
  // that is how the last line knows to leave its counter out.
  constexpr double kNever = std::numeric_limits<double>::infinity();
  double our_time = kNever, soft_time = kNever, host_time = kNever;
  for (auto _ : state) {
    Measure(our_time, ours);
    // Has to be decided at compile time, since a null pointer can't be called and Measure wouldn't
    // compile with it.
    if constexpr (!std::is_null_pointer_v<Soft>) {
      g_softfloat_only = true;
      Measure(soft_time, soft);
      // The flag is global: left set, it would turn our own passes of the next round into
      // SoftFloat's.
      g_softfloat_only = false;
    }
    // The host gets the same precision and rounding as our unit. Afterwards fninit restores the
    // processor's default control word, which long double code elsewhere in the process expects.
    __asm__ volatile("fldcw %0" : : "m"(cw));
    Measure(host_time, host);
    __asm__ volatile("fninit");
  }
  // A best pass of 10.24 microseconds over 1024 items gives 10 ns.
  state.counters["ns"] = our_time / items * 1e9;
  state.counters["slower_than_host"] = our_time / host_time;
  if (soft_time != kNever) state.counters["faster_than_softfloat"] = soft_time / our_time;
}

State Unit(uint16_t cw) {
  State s = {};
  Init(s);
  SetControlWord(s, cw);
  return s;
}

// `ours` and `host` compute a double from two.
template <bool kHasSoft = true, class Ours, class Host>
void EachPair(benchmark::State& state, uint16_t cw, const std::vector<double>& a,
              const std::vector<double>& b, Ours ours, Host host) {
  std::vector<double> out(kCount);
  State s = Unit(cw);
  const auto all = [&] {
    for (int i = 0; i < kCount; ++i) out[i] = ours(s, a[i], b[i]);
  };
  const auto all_on_host = [&] {
    for (int i = 0; i < kCount; ++i) host(out[i], a[i], b[i]);
  };
  if constexpr (kHasSoft) {
    // Ours and SoftFloat's are the same function; the flag that Compare sets makes the difference.
    Compare(state, cw, kCount, all, all, all_on_host);
  } else {
    Compare(state, cw, kCount, all, nullptr, all_on_host);
  }
}

// FSTP in two steps: the store leaves the value on the stack, and the pop removes it.
double StoreAndPop(State& s) {
  const double result = std::bit_cast<double>(StoreF64(s));
  Pop(s);
  return result;
}

// FLD m64; the operation with m64; FSTP m64.
template <class Host>
void Operation(benchmark::State& state, uint16_t cw, Op op, Host host) {
  const auto ours = [op](State& s, double a, double b) {
    LoadF64(s, Bits(a));
    ArithF64(s, op, Bits(b));
    return StoreAndPop(s);
  };
  EachPair(state, cw, Numbers(1), Numbers(2), ours, host);
}

// A macro, because the instruction has to be pasted into the assembly text as a literal. Memory
// operands make the host load and store each double just as ours does, and fstpl leaves its stack
// empty again.
#define HOST(instruction)                                                                       \
  [](double& out, const double& a, const double& b) {                                           \
    __asm__ volatile("fldl %1\n\t" instruction " %2\n\tfstpl %0" : "=m"(out) : "m"(a), "m"(b)); \
  }

void Add(benchmark::State& state, uint16_t cw) {
  Operation(state, cw, Op::Add, HOST("faddl"));
}
void Multiply(benchmark::State& state, uint16_t cw) {
  Operation(state, cw, Op::Mul, HOST("fmull"));
}
void Divide(benchmark::State& state, uint16_t cw) {
  Operation(state, cw, Op::Div, HOST("fdivl"));
}

// The control words differ in the precision field, bits 8 and 9: 0 rounds to 24 bits, 2 to 53 and
// 3 to 64.
BENCHMARK_CAPTURE(Add, float_precision, 0x7F);
BENCHMARK_CAPTURE(Add, double_precision, kDoubles);
BENCHMARK_CAPTURE(Add, full_precision, 0x37F);
BENCHMARK_CAPTURE(Multiply, float_precision, 0x7F);
BENCHMARK_CAPTURE(Multiply, double_precision, kDoubles);
BENCHMARK_CAPTURE(Multiply, full_precision, 0x37F);
BENCHMARK_CAPTURE(Divide, float_precision, 0x7F);
BENCHMARK_CAPTURE(Divide, double_precision, kDoubles);
BENCHMARK_CAPTURE(Divide, full_precision, 0x37F);

// Positive numbers below 1, in the range of all instructions that follow.
std::vector<double> Fractions() {
  std::vector<double> numbers = Numbers(2);
  // At most 100 / 128 = 0.78125, and -64 becomes 0.5. F2xm1 is defined from -1 to 1 only, and a
  // logarithm needs a positive number.
  for (double& x : numbers) x = std::abs(x) / 128;
  return numbers;
}

// FLD m64, for the instructions that pop another one before it; the instruction; FSTP m64.
template <bool kPops, bool kHasSoft = false, class Host>
void Function(benchmark::State& state, void (*function)(State&), Host host) {
  const auto ours = [function](State& s, double y, double x) {
    // Yl2x and Patan expect x on top and y below it, and replace the two by one result. For the
    // others y must stay off the stack, or it would be left behind after each item.
    if (kPops) LoadF64(s, Bits(y));
    LoadF64(s, Bits(x));
    function(s);
    return StoreAndPop(s);
  };
  EachPair<kHasSoft>(state, kDoubles, Numbers(1), Fractions(), ours, host);
}

// The unused parameter gives the lambda the shape in which EachPair calls it.
#define HOST1(instruction)                                                           \
  [](double& out, const double&, const double& x) {                                  \
    __asm__ volatile("fldl %1\n\t" instruction "\n\tfstpl %0" : "=m"(out) : "m"(x)); \
  }
#define HOST2(instruction)                                               \
  [](double& out, const double& y, const double& x) {                    \
    __asm__ volatile("fldl %1\n\tfldl %2\n\t" instruction "\n\tfstpl %0" \
                     : "=m"(out)                                         \
                     : "m"(y), "m"(x));                                  \
  }

void SquareRoot(benchmark::State& state) {
  Function<false, true>(state, Sqrt, HOST1("fsqrt"));
}
void Sine(benchmark::State& state) {
  Function<false, true>(state, Sin, HOST1("fsin"));
}
void Cosine(benchmark::State& state) {
  Function<false, true>(state, Cos, HOST1("fcos"));
}
void Exponential(benchmark::State& state) {
  Function<false>(state, F2xm1, HOST1("f2xm1"));
}
void Logarithm(benchmark::State& state) {
  Function<true>(state, Yl2x, HOST2("fyl2x"));
}
void Arctangent(benchmark::State& state) {
  Function<true>(state, Patan, HOST2("fpatan"));
}
void ToInteger(benchmark::State& state) {
  // Not a Function, as it ends with an integer store. The integer's bits travel in a double just
  // to fit `out`. The inputs are the wide numbers, because fractions would all become 0 or 1.
  const auto ours = [](State& s, double, double x) {
    LoadF64(s, Bits(x));
    const int64_t n = StoreI64(s);
    Pop(s);
    return std::bit_cast<double>(n);
  };
  EachPair<false>(state, kDoubles, Numbers(1), Numbers(2), ours,
                  [](double& out, const double&, const double& x) {
                    __asm__ volatile("fldl %1\n\tfistpll %0" : "=m"(out) : "m"(x));
                  });
}

BENCHMARK(SquareRoot);
BENCHMARK(ToInteger);
BENCHMARK(Sine);
BENCHMARK(Cosine);
BENCHMARK(Exponential);
BENCHMARK(Logarithm);
BENCHMARK(Arctangent);

// One row of a 3 x 3 matrix times a vector, as a compiler of the guest's time wrote it.
void ExactRow(State& s, const double* m, const double* v, double* out) {
  LoadF64(s, Bits(m[0]));
  ArithF64(s, Op::Mul, Bits(v[0]));
  LoadF64(s, Bits(m[1]));
  ArithF64(s, Op::Mul, Bits(v[1]));
  // Adds the top to the register below, and the pop then uncovers the sum, as FADDP does. With m =
  // 2, 3, 4 and v = 5, 6, 7 the stack holds 10, then 10 and 18, then 28, then 28 and 28, then 56.
  ArithStiSt0(s, Op::Add, 1);
  Pop(s);
  LoadF64(s, Bits(m[2]));
  ArithF64(s, Op::Mul, Bits(v[2]));
  ArithStiSt0(s, Op::Add, 1);
  Pop(s);
  *out = std::bit_cast<double>(StoreF64(s));
  Pop(s);
}

// Each step tells whether it could be done, and the first that could not ends the chain. ExactRow
// then repeats the whole row from `s`, which works only as long as nothing before Leave has
// changed `s`. `sum` is read only after every step has succeeded.
void FastRow(State& s, const double* m, const double* v, double* out) {
  run::FastRun r(s);
  uint64_t sum;
  if (r.Enter(0, 0xC0) && r.LoadF64(Bits(m[0])) && r.ArithF64(Op::Mul, Bits(v[0])) &&
      r.LoadF64(Bits(m[1])) && r.ArithF64(Op::Mul, Bits(v[1])) && r.ArithStiSt0(Op::Add, 1) &&
      r.Pop() && r.LoadF64(Bits(m[2])) && r.ArithF64(Op::Mul, Bits(v[2])) &&
      r.ArithStiSt0(Op::Add, 1) && r.Pop() && r.StoreF64(&sum) && r.Pop()) {
    r.Leave(s);
    *out = std::bit_cast<double>(sum);
  } else {
    ExactRow(s, m, v, out);
  }
}

void HostRow(const double* m, const double* v, double* out) {
  __asm__ volatile(
      "fldl %1\n\tfmull %4\n\t"
      "fldl %2\n\tfmull %5\n\tfaddp\n\t"
      "fldl %3\n\tfmull %6\n\tfaddp\n\t"
      "fstpl %0"
      : "=m"(*out)
      : "m"(m[0]), "m"(m[1]), "m"(m[2]), "m"(v[0]), "m"(v[1]), "m"(v[2]));
}

template <class Row>
void MatrixTimesVector(benchmark::State& state, Row row) {
  // 256 vectors, each with a matrix of its own: 2304 and 768 numbers.
  constexpr int kVectors = kCount / 4;
  const std::vector<double> m = Numbers(1, 9 * kVectors), v = Numbers(2, 3 * kVectors);
  std::vector<double> out(3 * kVectors);
  State s = Unit(kDoubles);
  const auto each = [&](auto function) {
    // `function` is copied, since the parameter is gone by the time the returned lambda runs.
    return [&, function] {
      // `i` counts rows. Row 7 takes m[21] to m[23] and, as 7 / 3 * 3 = 6, v[6] to v[8].
      for (int i = 0; i < 3 * kVectors; ++i) function(&m[3 * i], &v[i / 3 * 3], &out[i]);
    };
  };
  const auto with_state = [&](auto function) {
    return each(
        [&s, function](const double* a, const double* b, double* c) { function(s, a, b, c); });
  };
  // SoftFloat runs ExactRow even when ours is FastRow. The items are vectors, so "ns" is the time
  // of three rows.
  Compare(state, kDoubles, kVectors, with_state(row), with_state(ExactRow), each(HostRow));
}

BENCHMARK_CAPTURE(MatrixTimesVector, exact, ExactRow);
BENCHMARK_CAPTURE(MatrixTimesVector, fast_run, FastRow);

}  // namespace
