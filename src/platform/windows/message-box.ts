// Asks questions that the user has to answer before the application goes on. A window draws them over its page; while
// there is none, a program of the desktop does.

import { execFile } from 'node:child_process'
import type { PlatformWindow } from '../window-types.ts'
import { PLATFORM_WORLD } from './frame-guard.ts'
import { drawMessageBox } from './message-box-page.ts'
import type { MessageBoxAnswer, MessageBoxOptions } from './message-box-types.ts'
import type { Page } from './pages.ts'

export type ShowMessageBox = (
  options: MessageBoxOptions,
  parent?: PlatformWindow,
) => Promise<MessageBoxAnswer>

type Answered = Readonly<{ exitCode: number; printed: string }>

/** Creates the function. `findPage` returns the page of this window, or of one that is open. */
export const createMessageBox =
  (findPage: (parent: PlatformWindow | undefined) => Page | undefined): ShowMessageBox =>
  async (options, parent) => {
    const page = findPage(parent)
    const answer = page ? await askInPage(page, options) : await askWithProgram(options)
    return answer ?? { button: options.cancelButton ?? options.buttons.length - 1, checked: false }
  }

let lastQuestion = 0

/** Asks in a page, and again after it has loaded again. Undefined if its window closes. */
const askInPage = async (
  { session, targetId }: Page,
  options: MessageBoxOptions,
): Promise<MessageBoxAnswer | undefined> => {
  // A page can be asked before it has loaded: the second time then finds the box of the first.
  const question = `question${++lastQuestion}`
  let hasEnded = false
  const ended = session.ended.then(() => {
    hasEnded = true
  })
  const draw = async (): Promise<MessageBoxAnswer> => {
    const world = { frameId: targetId, worldName: PLATFORM_WORLD }
    const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', world)
    const expression = `globalThis.${question} ??= (${drawMessageBox})(${JSON.stringify(options)})`
    const asked = { contextId, expression, awaitPromise: true, returnByValue: true }
    return (await session.send('Runtime.evaluate', asked)).result.value
  }
  while (!hasEnded) {
    const { promise: loadedAnew, resolve } = Promise.withResolvers<undefined>()
    const stop = session.on('Page.loadEventFired', () => resolve(undefined))
    const answer = await Promise.race([draw().catch(() => loadedAnew), loadedAnew, ended])
    stop()
    if (answer) return answer
  }
  return undefined
}

const askWithProgram = async (options: MessageBoxOptions): Promise<MessageBoxAnswer | undefined> => {
  if (process.platform !== 'linux') return undefined
  const [first = '', ...others] = options.buttons
  const last = others.pop()
  const text = [options.title, options.detail].filter(Boolean).join('\n\n')

  const buttons = last === undefined ? ['--info'] : ['--question', `--cancel-label=${last}`]
  const further = others.map(label => `--extra-button=${label}`)
  const words = [...buttons, `--ok-label=${first}`, ...further, '--no-markup', `--text=${text}`]
  const answered = (await run('zenity', words)) ?? (await run('kdialog', kdialogWords(options, text)))
  if (!answered) return undefined
  const { exitCode, printed } = answered
  if (exitCode === 0) return { button: 0, checked: false }
  const button = options.buttons.indexOf(printed)
  return button === -1 ? undefined : { button, checked: false }
}

const kdialogWords = ({ buttons: [first = '', second] }: MessageBoxOptions, text: string) =>
  second === undefined ? ['--msgbox', text] : ['--yesno', text, '--yes-label', first, '--no-label', second]

/** Runs a program. Undefined when it is missing. */
const run = (program: string, words: readonly string[]): Promise<Answered | undefined> =>
  new Promise(resolve => {
    execFile(program, words, (error, printed) => {
      const exitCode = error ? error.code : 0
      resolve(typeof exitCode === 'number' ? { exitCode, printed: printed.trim() } : undefined)
    })
  })
