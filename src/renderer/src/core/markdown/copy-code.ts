// The copy buttons of code blocks. Rendered Markdown is inserted as HTML, so its buttons have no handlers of their own.

import { writeClipboardText } from '../clipboard.ts'
import { i18n } from '../i18n/i18n.ts'

export const CODE_BLOCK_CLASS = 'code-block'
export const COPY_BUTTON_CLASS = 'code-copy'

const SHOWN_AS_COPIED_MS = 2000

let isInstalled = false

/** Installs one handler for all code blocks of the window, also for later ones. */
export const ensureCodeCopyDelegation = (): void => {
  if (isInstalled) return
  isInstalled = true
  document.addEventListener('click', ({ target }) => {
    const button = target instanceof Element ? target.closest(`.${COPY_BUTTON_CLASS}`) : null
    if (button) void copyCodeOf(button)
  })
}

const copyCodeOf = async (button: Element): Promise<void> => {
  const code = button.closest(`.${CODE_BLOCK_CLASS}`)?.querySelector('code')?.textContent ?? ''
  if (!(await writeClipboardText(code))) return
  button.textContent = i18n.global.t('common.copied')
  setTimeout(() => {
    button.textContent = i18n.global.t('common.copy')
  }, SHOWN_AS_COPIED_MS)
}
