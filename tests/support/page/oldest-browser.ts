// Runs before each file of page tests. Removes functions that the oldest supported browser lacks, so that pages that
// need them fail here and not for a user.

const NEWER_FUNCTIONS = [
  [Map.prototype, ['getOrInsert', 'getOrInsertComputed']],
  [WeakMap.prototype, ['getOrInsert', 'getOrInsertComputed']],
  [Iterator, ['concat', 'zip', 'zipKeyed']],
  [Math, ['sumPrecise']],
] as const

for (const [owner, names] of NEWER_FUNCTIONS) for (const name of names) Reflect.deleteProperty(owner, name)
