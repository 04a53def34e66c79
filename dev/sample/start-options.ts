/*
 * Turns the words typed after `npm start --` into one object of start decisions. The words are
 * parsed strictly first, then combined with the platform and the display variables. Bad input ends
 * as an error that carries the usage text.
 */
import { parseArgs } from 'node:util'
import { messageOf } from '#shared/outside-values.ts'

const USAGE = `Options, as in \`npm start -- --verbose\`:
  --sign-in      leaves the sign-in to you, and keeps your profile
  --messages N   puts at least N messages into the first inbox
  --keep         without a display: stays up, with a debugging port on loopback
  --verbose      shows the log in the terminal
  -- WORDS       gives the words to the application`

export type StartOptions = ReturnType<typeof readStartOptions>

/** Reads the options of `npm start`. The message of an error is for the person who has typed them. */
export const readStartOptions = (args: readonly string[], variables: NodeJS.ProcessEnv) => {
  const { values, positionals } = parseWords(args)
  // Only digits pass: `20` becomes 20 and `0` is allowed, while `--messages=1.5` or an empty value
  // stops here.
  if (values.messages !== undefined && !/^\d+$/.test(values.messages))
    throw new Error(`--messages takes a number.\n\n${USAGE}`)
  // Only Linux is checked for a display, and a variable that is set but empty counts as none.
  const hasDisplay = process.platform !== 'linux' || Boolean(variables.DISPLAY || variables.WAYLAND_DISPLAY)
  const isHeadless = !hasDisplay || Boolean(variables.VEDOVUD_HEADLESS)
  // On Windows we cannot replace the browser, so a person has to sign in.
  const isSignInManual = values['sign-in'] || process.platform === 'win32'
  return {
    isHeadless,
    isSignInManual,
    staysUp: !isHeadless || values.keep || isSignInManual,
    isVerbose: values.verbose,
    inboxSize: values.messages === undefined ? undefined : Number(values.messages),
    applicationArguments: positionals,
  }
}

const parseWords = (args: readonly string[]) => {
  const flag = { type: 'boolean', default: false } as const
  const options = { 'sign-in': flag, keep: flag, verbose: flag, messages: { type: 'string' } } as const
  try {
    return parseArgs({ args, options, allowPositionals: true })
  } catch (error) {
    // Keeps just the first sentence of the parser's message, because further hints may follow it.
    // The whole error remains available as the cause.
    throw new Error(`${messageOf(error).split('. ')[0]}.\n\n${USAGE}`, { cause: error })
  }
}
