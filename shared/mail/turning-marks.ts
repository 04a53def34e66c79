const TURNING_MARKS = /[\u202a-\u202e\u2066-\u2069]/g

/**
 * For names and addresses that a stranger has written, where they show. These marks turn the order of what follows:
 * "invoice\u202efdp.exe" reads as "invoiceexe.pdf", and the address behind a name as another one.
 */
export const withoutTurningMarks = (name: string): string => name.replace(TURNING_MARKS, '')
