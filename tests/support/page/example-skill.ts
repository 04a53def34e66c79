import type { EmailSkill } from '#shared/types/email-brain.ts'

/** Creates a skill that is on, and runs when the user asks for it. */
export const exampleSkill = (slug: string, fields: Partial<EmailSkill> = {}): EmailSkill => ({
  slug,
  displayName: slug,
  description: '',
  triggerSummary: '',
  triggerSummaryStatus: 'ready',
  triggerSummarySource: 'auto',
  enabled: true,
  autoExecute: false,
  triggerKind: 'auto',
  ...fields,
})
