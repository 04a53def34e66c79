export type EmailPrintRequest = Readonly<{
  /** A whole document, as it shall look on paper. */
  html: string
  title: string
  /** "A4" or "Letter". */
  pageSize: string
}>

/** A mail that is ready for paper. Printing and saving name it by its id. */
export type EmailPrintArtifact = Readonly<{ artifactId: string; pdfBase64: string; pageCount: number }>

export type PrintResult = Readonly<{
  printed: boolean
  canceled: boolean
  /** After "no-printers" the same mail can still be saved. */
  reason?: 'no-printers' | 'print-failed'
}>

/** A print whose dialog takes its time, and then how that ended. */
export type PrintDialogWait = Readonly<{ jobId: string; phase: 'waiting' | 'shown' | 'settled' }>

/** Closing the dialog is no failure. */
export type PdfSaveResult = Readonly<{ saved: true } | { saved: false; canceled: true }>
