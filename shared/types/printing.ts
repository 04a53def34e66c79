export type EmailPrintRequest = Readonly<{
  /** A whole document as it should look on paper. */
  html: string
  title: string
  /** "A4" or "Letter". */
  pageSize: string
}>

/** A mail that is ready to print. Printing and saving refer to it by its id. */
export type EmailPrintArtifact = Readonly<{ artifactId: string; pdfBase64: string; pageCount: number }>

export type PrintResult = Readonly<{
  printed: boolean
  canceled: boolean
  /** After "no-printers" the same mail can still be saved. */
  reason?: 'no-printers' | 'print-failed'
}>

/** Progress of a print whose dialog is slow to open, and its end. */
export type PrintDialogWait = Readonly<{ jobId: string; phase: 'waiting' | 'shown' | 'settled' }>

/** Closing the dialog is not a failure. */
export type PdfSaveResult = Readonly<{ saved: true } | { saved: false; canceled: true }>
