/** An error that nothing in a page has caught. */
export type PageError = Readonly<{ name: string; message: string; stack?: string | undefined }>
