// Runs before each file of page tests. Takes away what the oldest browser that may draw the windows does not know yet, so that
// a page which needs it fails here and not at a user's.

const NEWER_FUNCTIONS = [
  [Map.prototype, ['getOrInsert', 'getOrInsertComputed']],
  [WeakMap.prototype, ['getOrInsert', 'getOrInsertComputed']],
  [Iterator, ['concat', 'zip', 'zipKeyed']],
  [Math, ['sumPrecise']],
] as const

for (const [owner, names] of NEWER_FUNCTIONS) for (const name of names) Reflect.deleteProperty(owner, name)
