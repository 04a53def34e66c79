/** Creates the id that a file has for as long as the message is being written. */
export const newClientId = (): string => crypto.randomUUID()
