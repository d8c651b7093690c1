/*
 * Runs small computations that stress different things: branches and swaps, integer and bit
 * arithmetic, floating-point sums, deep recursion and pointer chasing. Each public function first
 * builds its own input in static arrays where it needs one, then runs the kernel and boils the
 * outcome down to one int that a caller can compare. Sorts and Hashes share the array of numbers,
 * and since sorting reorders it, both fill it anew. None of this is meant for two threads at once,
 * because the arrays are shared.
 */
#include "work.h"

#define NOINLINE __attribute__((noinline))

enum { kNumbers = 100000, kSize = 60, kNodes = 1 << 14 };

static int numbers[kNumbers];

static void MakeNumbers(void) {
  unsigned random = 12345;
  for (int i = 0; i < kNumbers; ++i) {
    random = random * 1664525 + 1013904223;
    /* The shift clears the sign bit, so all the numbers are non-negative. */
    numbers[i] = (int)(random >> 1);
  }
}

static NOINLINE void Sort(int* a, int low, int high) {
  while (low < high) {
    /* A copy of the value, not its index, because the swaps below may move the element itself. */
    const int middle = a[(low + high) / 2];
    int i = low, j = high;
    while (i <= j) {
      while (a[i] < middle) ++i;
      while (a[j] > middle) --j;
      if (i > j) break;
      const int swapped = a[i];
      a[i++] = a[j];
      a[j--] = swapped;
    }
    Sort(a, low, j);
    /* Here low..j holds nothing above the pivot and i..high nothing below it. The left part is
       sorted by recursion, the right one by the next turn of this loop. */
    low = i;
  }
}

int Sorts(void) {
  MakeNumbers();
  Sort(numbers, 0, kNumbers - 1);
  return numbers[kNumbers / 3];
}

int Hashes(void) {
  const unsigned char* const bytes = (const unsigned char*)numbers;
  unsigned hash = 2166136261u, check = ~0u;
  MakeNumbers();
  for (unsigned i = 0; i < sizeof numbers; ++i) hash = (hash ^ bytes[i]) * 16777619u;
  /* A CRC-32, bit by bit, over the first 50000 of the 400000 bytes, without the usual inversion at
     the end. */
  for (unsigned i = 0; i < sizeof numbers / 8; ++i) {
    check ^= bytes[i];
    for (int bit = 0; bit < 8; ++bit) check = check >> 1 ^ (check & 1 ? 0xEDB88320u : 0);
  }
  return (int)(hash ^ check);
}

static double a[kSize][kSize], b[kSize][kSize], product[kSize][kSize];

static NOINLINE void Multiply(void) {
  for (int i = 0; i < kSize; ++i) {
    for (int j = 0; j < kSize; ++j) {
      double sum = 0;
      for (int k = 0; k < kSize; ++k) sum += a[i][k] * b[k][j];
      product[i][j] = sum;
    }
  }
}

int MultipliesMatrices(void) {
  for (int i = 0; i < kSize; ++i) {
    for (int j = 0; j < kSize; ++j) {
      a[i][j] = (i * 37 + j * 11) % 101 / 7.0;
      b[i][j] = (i * 59 + j * 23) % 103 / -3.0;
    }
  }
  Multiply();
  double sum = 0;
  for (int i = 0; i < kSize * kSize; ++i) sum += product[i / kSize][i % kSize];
  /* Each of the 216000 products is at most 100 / 7 * 34 in size, so the sum stays below 105
     million and fits an int. */
  return (int)sum;
}

static NOINLINE int Ackermann(int m, int n) {
  if (m == 0) return n + 1;
  if (n == 0) return Ackermann(m - 1, 1);
  return Ackermann(m - 1, Ackermann(m, n - 1));
}

int CallsItself(void) {
  /* Ackermann(2, n) is 2n + 3, so this returns 1403. */
  return Ackermann(2, 700);
}

typedef struct Node {
  struct Node *left, *right;
  int value;
} Node;

static Node nodes[kNodes];

static NOINLINE int Sum(const Node* node) {
  return node ? Sum(node->left) + node->value + Sum(node->right) : 0;
}

int WalksATree(void) {
  for (int i = 1; i < kNodes; ++i) {
    /* Node i has its children at 2i and 2i + 1, and entry 0 stays unused. Node 8191 gets 16382 and
       16383, while 8192 is a leaf. */
    nodes[i].left = 2 * i < kNodes ? &nodes[2 * i] : 0;
    nodes[i].right = 2 * i + 1 < kNodes ? &nodes[2 * i + 1] : 0;
    nodes[i].value = i ^ 0x55;
  }
  int sum = 0;
  for (int times = 0; times < 20; ++times) nodes[1].value += sum += Sum(&nodes[1]);
  return sum;
}
