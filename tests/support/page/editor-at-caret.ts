import { onTestFinished } from 'vitest'

/** An editable element in the page until the test ends. The bar in the HTML is the caret. */
export const openEditorAtCaret = (html: string): HTMLElement => {
  const editor = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => editor.remove())
  editor.contentEditable = 'true'
  editor.innerHTML = html
  const texts = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    const caret = text.data.indexOf('|')
    if (caret < 0) continue
    text.deleteData(caret, 1)
    editor.focus()
    getSelection()?.collapse(text, caret)
  }
  return editor
}
