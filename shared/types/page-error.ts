/** An error that escaped a page. */
export type PageError = Readonly<{ name: string; message: string; stack?: string | undefined }>
