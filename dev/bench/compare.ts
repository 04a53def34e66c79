type Measurement = () => Promise<number>

export const median = (values: readonly number[]): number =>
  values.toSorted((a, b) => a - b)[values.length >> 1] ?? Number.NaN

const figure = (ms: number): number => Number(ms.toPrecision(3))

/** Takes both measurements by turns, so that other load on the machine slows both, and prints their ratio. */
export const compare = async (
  what: string,
  measure: Measurement,
  yardstick: string,
  measureYardstick: Measurement,
  rounds = 5,
): Promise<void> => {
  const ours: number[] = []
  const others: number[] = []
  for (let round = 0; round < rounds; round++) {
    ours.push(await measure())
    others.push(await measureYardstick())
  }
  const [ms, otherMs] = [median(ours), median(others)]
  const ratio = (ms / otherMs).toFixed(2)
  console.log(`${what}: ${figure(ms)} ms, ${ratio} times ${yardstick} (${figure(otherMs)} ms)`)
}
