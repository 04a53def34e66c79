/** The assistant has not learned enough of the user's mail yet. */
export const EMAIL_BRAIN_AGENT_NOT_READY_CODE = 'email_brain_agent_not_ready'
