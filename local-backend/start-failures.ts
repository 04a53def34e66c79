import { UnusableModel } from './ai/chosen-model.ts'
import { UnusableData } from './store/database.ts'

/** A sentence for the person who has started the backend. Any error that they cannot mend is thrown again. */
export const explainFailedStart = (error: unknown, port: number): string => {
  if (error instanceof UnusableData || error instanceof UnusableModel) return error.message
  if (isPortTaken(error))
    return `Port ${port} or ${port + 1} is taken. Set VEDOVUD_PLATFORM_PORT to another one.`
  throw error
}

/** For the launcher, which says it in the user's language: the ports of which another program has one, or its data. */
export const reportFailedStart = (error: unknown, port: number) => {
  if (isPortTaken(error)) return { takenPorts: [port, port + 1] }
  return error instanceof UnusableData ? { unusableData: error.place, reason: error.message } : undefined
}

const isPortTaken = (error: unknown): boolean =>
  error instanceof Error && 'code' in error && error.code === 'EADDRINUSE'
