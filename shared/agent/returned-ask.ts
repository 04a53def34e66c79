/**
 * Prefix of the id of a turn in which the agent returns to what it was doing before the user's last message.
 */
export const RETURNED_ASK = 'return-'
