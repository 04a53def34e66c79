/** Begins the id of a turn in which the agent has gone back to what it was at before the user's last message. */
export const RETURNED_ASK = 'return-'
