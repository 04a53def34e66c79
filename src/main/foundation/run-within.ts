import { createContext, Script } from 'node:vm'

const script = new Script('work()')
const context = createContext({})

/**
 * Throws when the work takes longer than the limit. For libraries that read texts from outside: some texts would keep
 * them busy for minutes or for ever, and block everything else.
 */
export const runWithin = <Result>(limitMs: number, work: () => Result): Result => {
  context.work = work
  try {
    return script.runInContext(context, { timeout: limitMs })
  } finally {
    context.work = undefined
  }
}
