export type MessageBoxOptions = Readonly<{
  kind: 'info' | 'question' | 'warning' | 'error'
  title: string
  detail?: string
  buttons: readonly string[]
  /** Pressed by Enter; the first when left out. */
  defaultButton?: number
  /** What Escape and a closed box count as; the last when left out. */
  cancelButton?: number
  checkBox?: string
}>

export type MessageBoxAnswer = Readonly<{ button: number; checked: boolean }>
