import { createContext, Script } from 'node:vm'

const script = new Script('work()')
const context = createContext({})

/**
 * Throws when the work takes longer. For libraries that read what strangers have written: some texts keep them busy for
 * minutes or for ever, and nothing else has its turn meanwhile.
 */
export const runWithin = <Result>(limitMs: number, work: () => Result): Result => {
  context.work = work
  try {
    return script.runInContext(context, { timeout: limitMs })
  } finally {
    context.work = undefined
  }
}
