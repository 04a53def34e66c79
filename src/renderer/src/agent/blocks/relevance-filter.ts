const OPENING =
  'The emails you listed for my request are too broad to scan by hand. Re-run the same mailbox window (same account, folder, and time range) using the semantic email filter, and keep only the emails that actually bear on my request.'

/** Asks the agent to keep only those e-mails of a long list that answer the user's request. */
export const buildRelevanceFilterPrompt = (request: string): string => {
  const criterion = request.trim()
  return [
    OPENING,
    criterion
      ? `Relevance criterion — what my request was actually about: "${criterion}"`
      : 'Relevance criterion: derive it from my original request in this conversation.',
    'Answer from the matched emails only, and include the matched / uncertain / scanned counts.',
  ].join(' ')
}

export const isRelevanceFilterPrompt = (prompt: string): boolean => prompt.includes(OPENING)
