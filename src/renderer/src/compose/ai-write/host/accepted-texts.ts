// Undo and redo for accepted texts of the assistant and for changes of the signature, of which the browser's own undo
// knows nothing.

import type { ComposerContext } from '../../composer-context.ts'
import type { createBodySync } from '../../editor/body-sync.ts'
import { renewImages, stripImageMarks } from '../../pictures/renew-images.ts'

type Change = Readonly<{
  before: string
  after: string
  isAnswer: boolean
  /** The accepted text with which the sent one is compared. */
  baseline: ComposerContext['state']['aiDraftBaseline']
}>

export const createAcceptedTexts = ({
  state,
  editor,
  aiSession,
  actions,
}: ComposerContext<typeof createBodySync>) => {
  const undoable: Change[] = []
  const undone: Change[] = []

  const isSame = (one: string, other: string): boolean => stripImageMarks(one) === stripImageMarks(other)
  const isShown = (html: string): boolean => isSame(html, aiSession.serializeBody())

  const show = (html: string, body: Element): string => {
    state.body = renewImages(html, body)
    actions.showChangedBody()
    return aiSession.serializeBody()
  }

  const note = (before: string, isAnswer: boolean): void => {
    undone.length = 0
    if (!isShown(before))
      undoable.push({ before, after: aiSession.serializeBody(), isAnswer, baseline: null })
  }

  return {
    recordAcceptedText: (before: string): void => note(before, true),
    /** Remembers the body before the signature was replaced, if the user had written into the old one. */
    recordReplacedSignature(before: string, hasOwnWords: boolean): void {
      const last = undoable.at(-1)
      if (last && !last.isAnswer && isSame(last.after, before)) {
        // The user tries one signature after the other. One undo still leads back to their words.
        undoable.pop()
        note(last.before, false)
      } else if (hasOwnWords) note(before, false)
    },

    /** Undoes or restores the last change. False when the body has changed since. */
    stepThroughTexts(step: 'undo' | 'redo'): boolean {
      const change = (step === 'undo' ? undoable : undone).at(-1)
      const body = editor.value
      if (!change || !body || !isShown(step === 'undo' ? change.after : change.before)) return false
      if (step === 'undo') {
        undoable.pop()
        undone.push({ ...change, before: show(change.before, body), baseline: state.aiDraftBaseline })
        if (change.isAnswer) state.aiDraftBaseline = null
      } else {
        undone.pop()
        undoable.push({ ...change, after: show(change.after, body) })
        if (change.isAnswer) state.aiDraftBaseline = change.baseline
      }
      return true
    },
  }
}
