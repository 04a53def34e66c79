const DIRECTION_MARKS = /[\u202a-\u202e\u2066-\u2069]/g

/**
 * Removes marks that change the direction of writing from a name or address that a stranger has written,
 * before it is shown. With them "invoice\u202efdp.exe" reads as "invoiceexe.pdf", and the address behind a
 * name as another one.
 */
export const stripDirectionMarks = (name: string): string => name.replace(DIRECTION_MARKS, '')
