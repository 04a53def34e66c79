/*
 * Builds a modal dialog in a shadow root under the page's root element and resolves with what the
 * user chose. The elements are made from the options first, then attached to the document, and
 * only then shown. A click on a button and the dialog's cancel event both end in the same closure,
 * which takes the box away and answers with a button's place in the list and the state of the
 * check box.
 */
import type { MessageBoxAnswer, MessageBoxOptions } from './message-box-types.ts'

type Element = EventTarget & {
  textContent: string
  className: string
  checked: boolean
  dir: string
  type: string
  append(...children: (Element | string)[]): void
  setAttribute(name: string, value: string): void
  attachShadow(options: Readonly<{ mode: 'open' }>): Element & { adoptedStyleSheets: readonly object[] }
  showModal(): void
  close(): void
  focus(): void
  remove(): void
}

type Frame = Readonly<{
  document: Readonly<{ documentElement: Element; createElement(name: string): Element }>
  CSSStyleSheet: new () => { replaceSync(text: string): void }
}>

/**
 * Draws the message box. It runs in the page, in an isolated world, and is sent there as source text, so it uses
 * nothing from outside but its arguments. The page's styles do not reach the box, but its colours and sizes do.
 */
export const drawMessageBox = (options: MessageBoxOptions): Promise<MessageBoxAnswer> => {
  const { document, CSSStyleSheet } = globalThis as unknown as Frame
  // With three buttons and neither default given, Enter stands for button 0 and Escape for button
  // 2.
  const { buttons, defaultButton = 0, cancelButton = buttons.length - 1 } = options

  // Strings given to `append` become text nodes, so a title such as `<b>Mara</b>` appears as typed
  // and is never parsed as markup.
  const create = (name: string, className: string, ...children: (Element | string)[]): Element => {
    const element = document.createElement(name)
    element.className = className
    element.append(...children)
    return element
  }
  const styles = new CSSStyleSheet()
  styles.replaceSync(`
    dialog {
      inline-size: 400px; max-inline-size: calc(100vw - 32px); box-sizing: border-box; padding: 16px 20px 20px;
      border: 0; border-radius: var(--radius-12, 12px); outline: 0;
      background: var(--color-bg-page-elevated, Canvas); color: var(--color-text-primary, CanvasText);
      box-shadow: var(--shadow-lg, 0 8px 32px rgb(0 0 0 / 30%));
      font: var(--text-body, 13px) / var(--line-body, 20px) var(--font-ui, system-ui);
    }
    dialog::backdrop { background: var(--color-scrim, rgb(0 0 0 / 42%)); }
    h2 { margin: 0 0 4px; font-size: var(--text-title, 16px); line-height: var(--line-title, 24px); font-weight: 600; }
    p { margin: 0; color: var(--color-text-secondary, inherit); white-space: pre-line; overflow-wrap: anywhere; }
    label { display: flex; align-items: center; gap: 8px; margin-block-start: 12px; }
    input { margin: 0; accent-color: var(--color-brand-primary, auto); }
    .actions { display: flex; flex-flow: row-reverse wrap; gap: 8px; margin-block-start: 20px; }
    button {
      min-block-size: var(--control-height, 32px); padding-inline: 12px; font: inherit; color: inherit;
      border: 1px solid var(--color-border-default, GrayText); border-radius: var(--radius-6, 6px);
      background: var(--color-bg-page-elevated, Canvas);
    }
    button:hover { background-image: linear-gradient(var(--color-bg-hover, transparent) 0 0); }
    button:focus-visible { outline: var(--focus-ring, 2px solid Highlight); outline-offset: 2px; }
    .primary {
      border-color: transparent; font-weight: 600;
      background: var(--color-brand-primary, AccentColor); color: var(--color-text-on-brand, AccentColorText);
    }`)

  const host = create('div', '')
  // Keeps the keys from the page: see `frame-guard.ts`.
  host.setAttribute('data-message-box', '')
  const root = host.attachShadow({ mode: 'open' })
  root.adoptedStyleSheets = [styles]
  // Made even when no check box is asked for, so that the answer can read `checked` in either
  // case; it is then false.
  const checkBox = create('input', '')
  checkBox.type = 'checkbox'
  // The order must stay that of `options.buttons`, because a button's place here is the number in
  // the answer.
  const choices = buttons.map((label, place) =>
    create('button', place === defaultButton ? 'primary' : '', label),
  )
  const dialog = create(
    'dialog',
    '',
    create('h2', '', options.title),
    ...(options.detail ? [create('p', '', options.detail)] : []),
    ...(options.checkBox ? [create('label', '', checkBox, options.checkBox)] : []),
    create('div', 'actions', ...choices),
  )
  dialog.dir = 'auto'
  dialog.setAttribute('role', 'alertdialog')
  dialog.setAttribute('aria-label', options.title)
  root.append(dialog)
  document.documentElement.append(host)

  return new Promise(resolve => {
    // Reads the check box for a cancelled question too, so a tick counts whichever way the box is
    // left.
    const answer = (button: number) => {
      // Gives the focus back, which the removal alone does not.
      dialog.close()
      host.remove()
      resolve({ button, checked: checkBox.checked })
    }
    for (const [place, choice] of choices.entries()) choice.addEventListener('click', () => answer(place))
    dialog.addEventListener('cancel', () => answer(cancelButton))
    // `showModal` throws for a dialog that is not in a document, so the host has to be attached
    // before this.
    dialog.showModal()
    // A `defaultButton` outside the list finds no button, and the focus stays where `showModal`
    // put it.
    choices[defaultButton]?.focus()
  })
}
