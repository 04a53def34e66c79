// The agent gets short names in place of the providers' long ids. They mean something only in the turn that has listed them.

export const handleOf = (index: number): string => `m${index + 1}`

export const isHandle = (emailId: string): boolean => /^m\d+$/.test(emailId)
