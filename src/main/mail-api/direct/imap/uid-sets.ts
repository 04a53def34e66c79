// Formats UIDs as commands need them: "1:3,7".

/** Servers cut off long command lines, some at 8 KB. This many UIDs of ten digits stay below that. */
const MAX_RUNS_PER_COMMAND = 350

/** Splits a list of any length into one set for each command. */
export const splitUidSets = (uids: readonly number[]): readonly string[] =>
  chunksOf(formatRuns(uids), MAX_RUNS_PER_COMMAND).map(runs => runs.join(','))

export const chunksOf = <Item>(items: readonly Item[], size: number): readonly (readonly Item[])[] =>
  Array.from({ length: Math.ceil(items.length / size) }, (_, n) => items.slice(n * size, (n + 1) * size))

const formatRuns = (uids: readonly number[]): readonly string[] => {
  const runs: { first: number; last: number }[] = []
  for (const uid of uids.toSorted((a, b) => a - b)) {
    const run = runs.at(-1)
    if (run && uid <= run.last + 1) run.last = uid
    else runs.push({ first: uid, last: uid })
  }
  return runs.map(({ first, last }) => (first === last ? `${first}` : `${first}:${last}`))
}
