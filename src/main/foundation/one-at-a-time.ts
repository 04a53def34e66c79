/**
 * Answers a function that runs one piece of work after the other. A failure goes to whoever gave the work, and holds up
 * no other.
 */
export const oneAtATime = () => {
  let last: Promise<unknown> = Promise.resolve()
  return <Result>(work: () => Promise<Result>): Promise<Result> => {
    const turn = last.then(work)
    last = turn.catch(() => undefined)
    return turn
  }
}
