// The signatures and templates of the sample user.

export const SAMPLE_SIGNATURES = [
  {
    name: 'Work',
    content:
      '<div>Kind regards</div><div><b>Mara Ellison</b></div><div>Ellison &amp; Partner · <a href="https://ellison-partner.example">ellison-partner.example</a></div>',
  },
  { name: 'Personal', content: '<div>Warmly,</div><div>Mara</div>' },
] as const

/**
 * `body_html` is markup, so a literal "&" or "<" in it has to be escaped, as in the work signature
 * above. Each paragraph is a `div` of its own, and a `div` with only a `br` makes an empty line.
 * `as const` keeps the entries read-only.
 */
export const SAMPLE_TEMPLATES = [
  {
    name: 'Meeting follow-up',
    subject: 'Notes from our meeting',
    body_html:
      '<div>Thank you for your time today. This is what we agreed on:</div><ul><li>Scope</li><li>Dates</li><li>Who does what next</li></ul><div>Tell me if I have missed anything.</div>',
  },
  {
    name: 'Invoice reminder',
    subject: 'A friendly reminder about our invoice',
    body_html:
      '<div>Our invoice from last month is still open. Could you tell me when we may expect the payment?</div><div><br></div><div>If it is already on its way, please ignore this message.</div>',
  },
  {
    name: 'Not this time',
    subject: '',
    body_html: '<div>Thank you for thinking of us. We are fully booked this quarter and have to pass.</div>',
  },
] as const

/** The sample user's own prompts for the writing assistant. */
export const SAMPLE_PROMPTS = [
  {
    name: 'Friendly no',
    instruction: 'Decline warmly, give one short reason, and offer to talk again next quarter.',
    category: 'reply',
  },
  {
    name: 'Short and clear',
    instruction: 'Say it in at most five short sentences, with the question first.',
    category: 'general',
  },
] as const

/** Returns the signature that Gmail or Outlook has stored for an address. */
export const providerSignatureOf = (name: string, address: string): string =>
  `<div>${name}</div><div><a href="mailto:${address}">${address}</a></div>`
