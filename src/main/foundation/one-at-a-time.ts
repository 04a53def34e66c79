/**
 * Returns a function that runs one task after the other. A failure is passed to the caller of that task, and does not
 * stop the next one.
 */
export const oneAtATime = () => {
  let last: Promise<unknown> = Promise.resolve()
  return <Result>(work: () => Promise<Result>): Promise<Result> => {
    const turn = last.then(work)
    last = turn.catch(() => undefined)
    return turn
  }
}
