/** Names a file of a message for as long as the message is being written. */
export const newClientId = (): string => crypto.randomUUID()
