import { onTestFinished } from 'vitest'

/**
 * Creates an editable element in the page until the test ends. A bar in the HTML is the caret, two bars enclose the
 * selection.
 */
export const openEditorAtCaret = (html: string): HTMLElement => {
  const editor = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => editor.remove())
  editor.contentEditable = 'true'
  editor.innerHTML = html
  const texts = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT)
  let place: 'collapse' | 'extend' = 'collapse'
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    for (let bar = text.data.indexOf('|'); bar >= 0; bar = text.data.indexOf('|')) {
      text.deleteData(bar, 1)
      editor.focus()
      getSelection()?.[place](text, bar)
      place = 'extend'
    }
  }
  return editor
}
