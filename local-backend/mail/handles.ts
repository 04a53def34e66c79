// Short names that the agent uses in place of the providers' long message ids. Each is only valid in the turn
// that has listed it.

export const handleOf = (index: number): string => `m${index + 1}`

export const isHandle = (emailId: string): boolean => /^m\d+$/.test(emailId)
