import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

/** Returns what one of the system's programs prints, or an empty text when it is missing, fails or takes too long. */
export type AskProgram = (program: string, ...words: readonly string[]) => Promise<string>

const TIMEOUT_MS = 2000

export const askProgram: AskProgram = async (program, ...words) => {
  try {
    return (await promisify(execFile)(program, words, { timeout: TIMEOUT_MS })).stdout
  } catch {
    return ''
  }
}
