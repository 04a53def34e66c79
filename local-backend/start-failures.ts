import { UnusableModel } from './assistant/chosen-model.ts'
import { UnusableData } from './store/database.ts'

/** A sentence for the person who has started the backend. Any error that they cannot mend is thrown again. */
export const explainFailedStart = (error: unknown, port: number, { hasLauncher = false } = {}): string => {
  if (error instanceof UnusableData || error instanceof UnusableModel) return error.message
  if (error instanceof Error && 'code' in error && error.code === 'EADDRINUSE') {
    const advice = hasLauncher
      ? 'Vedovud needs both: end the program that uses them.'
      : 'Set VEDOVUD_PLATFORM_PORT to another one.'
    return `Port ${port} or ${port + 1} is taken. ${advice}`
  }
  throw error
}
