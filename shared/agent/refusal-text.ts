type RefusalText = Readonly<{ key: string; params?: Readonly<{ message: string }> }>

const ERRORS = 'agent.chat.error.'
const BARE_CODE = /^(?:[a-z\d._-]+|[A-Z\d_]+)$/

/**
 * How the user reads a refusal of the agent's server. Most come with a sentence in the user's language, some with nothing but
 * a code. `otherwise` names the message for those.
 */
export const refusalText = (said: string | undefined, otherwise: string): RefusalText => {
  if (said && !BARE_CODE.test(said)) return { key: `${ERRORS}serverReason`, params: { message: said } }
  return { key: ERRORS + (said?.toLowerCase() === 'rate_limited' ? 'rateLimited' : otherwise) }
}
