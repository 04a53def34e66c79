import { UnusableModel } from './ai/chosen-model.ts'
import { UnusableData } from './store/database.ts'

/**
 * Explains a failed start to the person who started the backend. Throws the error again when they can do
 * nothing about it.
 */
export const explainFailedStart = (error: unknown, port: number): string => {
  if (error instanceof UnusableData || error instanceof UnusableModel) return error.message
  if (isPortTaken(error))
    return `Port ${port} or ${port + 1} is taken. Set VEDOVUD_PLATFORM_PORT to another one.`
  throw error
}

/**
 * Reports a failed start to the launcher, which explains it in the user's language: a port is taken, or the
 * data cannot be used.
 */
export const reportFailedStart = (error: unknown, port: number) => {
  if (isPortTaken(error)) return { takenPorts: [port, port + 1] }
  return error instanceof UnusableData ? { unusableData: error.place, reason: error.message } : undefined
}

const isPortTaken = (error: unknown): boolean =>
  error instanceof Error && 'code' in error && error.code === 'EADDRINUSE'
