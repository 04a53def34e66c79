type RefusalText = Readonly<{ key: string; params?: Readonly<{ message: string }> }>

const ERRORS = 'agent.chat.error.'
const BARE_CODE = /^(?:[a-z\d._-]+|[A-Z\d_]+)$/

/**
 * Chooses the message for a refusal by the agent's server: its own sentence in the user's language, or
 * `otherwise` when it sends nothing but a code.
 */
export const refusalText = (said: string | undefined, otherwise: string): RefusalText => {
  if (said && !BARE_CODE.test(said)) return { key: `${ERRORS}serverReason`, params: { message: said } }
  return { key: ERRORS + (said?.toLowerCase() === 'rate_limited' ? 'rateLimited' : otherwise) }
}
