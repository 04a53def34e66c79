export type MessageBoxOptions = Readonly<{
  kind: 'info' | 'question' | 'warning' | 'error'
  title: string
  detail?: string
  buttons: readonly string[]
  /** The button that Enter presses; the first by default. */
  defaultButton?: number
  /** The button that Escape and a closed box stand for; the last by default. */
  cancelButton?: number
  checkBox?: string
}>

export type MessageBoxAnswer = Readonly<{ button: number; checked: boolean }>
