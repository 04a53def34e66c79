import { h, render } from 'vue'
import { listenToMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import ConfirmDialog from './confirm-dialog.vue'

let withdrawOpen: (() => void) | null = null

/** Answers the open question with no, when the place that has asked it closes. */
export const withdrawQuestion = (): void => withdrawOpen?.()

/**
 * Asks a question over the whole window, for code that needs a yes before it goes on. A sign-out answers no. For an
 * action that cannot be undone, pass its name, such as "Delete", as the label of a red button.
 */
export const askUser = (question: string, destructiveLabel?: string): Promise<boolean> =>
  new Promise(resolve => {
    const place = document.createElement('div')
    const answerWith = (answer: boolean) => () => {
      withdrawOpen = null
      stopListening()
      render(null, place)
      resolve(answer)
    }
    const stopListening = listenToMain(main => main.auth?.onLoggedOut(answerWith(false)))
    const dialog = h(ConfirmDialog, {
      title: question,
      confirmLabel: destructiveLabel ?? i18n.global.t('common.ok'),
      isFinal: destructiveLabel !== undefined,
      cancelLabel: i18n.global.t('common.cancel'),
      overlay: 'fixed',
      onConfirm: answerWith(true),
      onCancel: answerWith(false),
    })
    render(dialog, place)
    withdrawOpen = answerWith(false)
  })
