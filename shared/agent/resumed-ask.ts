/** Begins the id of a turn for which this view has sent no message: the agent works on, or has gone back to earlier work. */
export const RESUMED_ASK = 'resume-'
