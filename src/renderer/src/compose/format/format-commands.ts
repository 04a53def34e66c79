// Changes the formatting of the body. The browser's own editing commands do all of it, so that undo knows each step.

import { useEventListener } from '@vueuse/core'
import { computed, shallowReactive } from 'vue'
import { reachesIntoAiWrite } from '../ai-write/marks.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { createBodyInput } from '../editor/body-input.ts'
import type { createBodySelection } from '../editor/body-selection.ts'
import { FONT_FAMILIES, type FontOption } from '../editor/fonts.ts'
import { captureRangeIn } from '../editor/links/links.ts'
import { clearSelectedText, endHighlightAtCaret, startPlainText } from './clear-formatting.ts'
import { FORMAT_ITEMS } from './format-items.ts'
import { isLineCommand, runLineCommand } from './line-commands.ts'
import { type ColorKind, HIGHLIGHT_COLOR } from './text-colors.ts'

type Needed = typeof createBodySelection | typeof createBodyInput

/** The middle one of the browser's seven sizes. */
const NORMAL_SIZE = '3'

const MAX_CHANGES_IN_TWO_STEPS = 10

export const createFormatCommands = (composer: ComposerContext<Needed>) => {
  const { state, editor, aiWrite, log, actions } = composer

  const format = shallowReactive({
    isBold: false,
    isItalic: false,
    isUnderline: false,
    isStrike: false,
    fontFamily: FONT_FAMILIES[0].value,
    fontSize: NORMAL_SIZE,
  })
  /**
   * The bar stays enabled while the assistant is only open: its panel opens by itself above an answer, and the user
   * writes below it.
   */
  const formatBarDisabled = computed(() => state.isSending || aiWrite.isWorking())

  /** Changes that the browser undoes in two steps. Each has the body between the steps, and the body after both. */
  let changesInTwoSteps: readonly Readonly<{ between: string; after: string }>[] = []
  let bodyBeforeStep = ''

  const noteSteps = (body: HTMLElement, between: string | null): void => {
    if (between === null) return
    changesInTwoSteps = [...changesInTwoSteps, { between, after: body.innerHTML }].slice(
      -MAX_CHANGES_IN_TWO_STEPS,
    )
  }

  const refreshActiveState = (): void => {
    for (const { state: flag, command } of FORMAT_ITEMS)
      if (flag) format[flag] = document.queryCommandState(command)
  }

  /** Runs a change on what the user has selected, or had selected before a menu took the focus. */
  const change = (name: string, act: (body: HTMLElement, range: Range) => void): void => {
    const body = editor.value
    if (formatBarDisabled.value || !body) return
    actions.focusBody()
    const range = captureRangeIn(body)
    if (range && aiWrite.isOpen() && reachesIntoAiWrite(range, body)) aiWrite.closeIfEmpty()
    try {
      if (range) act(body, range)
    } catch (error) {
      log.warn(`[InlineComposer] ${name}`, error)
    }
    actions.rememberBodyRange()
    refreshActiveState()
    actions.onBodyInput()
  }

  /** Runs an editing command on the body. */
  const exec = (command: string, value?: string): void =>
    change(`execCommand failed cmd:${command}`, (body, range) => {
      if (isLineCommand(command)) noteSteps(body, runLineCommand(body, range, command))
      else document.execCommand(command, false, value)
    })

  const clearFormatting = (): void => {
    change('clearFormatting failed', (body, range) => {
      if (range.collapsed) return startPlainText(body, range)
      noteSteps(body, clearSelectedText(body, range))
    })
    if (formatBarDisabled.value) return
    format.fontFamily = FONT_FAMILIES[0].value
    format.fontSize = NORMAL_SIZE
  }

  useEventListener(document, 'selectionchange', refreshActiveState)
  const historyStepOf = (event: Event): 'undo' | 'redo' | undefined =>
    changesInTwoSteps.length > 0
      ? { historyUndo: 'undo' as const, historyRedo: 'redo' as const }[(event as InputEvent).inputType]
      : undefined
  useEventListener(editor, 'beforeinput', event => {
    if (historyStepOf(event)) bodyBeforeStep = editor.value?.innerHTML ?? ''
  })
  useEventListener(editor, 'input', event => {
    const step = historyStepOf(event)
    const body = step && editor.value?.innerHTML
    const halfway = changesInTwoSteps.filter(({ between }) => between === body)
    // The user may have written the same text before or later, so both ends of the change must match.
    const isFromEnd = halfway.some(({ after }) => after === bodyBeforeStep)
    if (step && halfway.length > 0 && isFromEnd === (step === 'undo')) document.execCommand(step)
  })

  return {
    format,
    formatBarDisabled,
    exec,
    clearFormatting,
    refreshActiveState,

    setFontFamily({ value, stack }: FontOption): void {
      if (formatBarDisabled.value) return
      format.fontFamily = value
      exec('fontName', stack)
    },
    setFontSize(size: string): void {
      if (formatBarDisabled.value) return
      format.fontSize = size
      exec('fontSize', size)
    },
    setColor({ command, none }: ColorKind, color: string): void {
      const isHighlightEnd = command === HIGHLIGHT_COLOR.command && color === none
      if (isHighlightEnd && actions.lastBodyRange()?.collapsed)
        change('Highlight not ended', endHighlightAtCaret)
      else exec(command, color)
    },
  }
}
