// What the composer asks of the writing assistant while that edits the body.

export type AiWritePort = Readonly<{
  /** It owns the keyboard then. */
  isOpen(): boolean
  /** The editor's HTML without what the assistant only proposes. */
  serializeBody(editor: HTMLElement): string
  /** False when the change needs no further work of the composer. */
  handleHostInput(event: Event): boolean
}>

export const NO_AI_WRITE: AiWritePort = {
  isOpen: () => false,
  serializeBody: editor => editor.innerHTML,
  handleHostInput: () => true,
}
