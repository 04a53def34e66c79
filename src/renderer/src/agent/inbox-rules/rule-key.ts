// Mailbox rules, which the mail provider runs, and the key that identifies them.

export type Mailbox = Readonly<{
  /** The address of the account. */
  account: string
  provider: 'gmail' | 'outlook'
}>

/** Mail must match at least one text in each of the given lists. The field names are those of the agent and the server. */
export type InboxRuleConditions = Readonly<{
  from?: readonly string[]
  subject_contains_any?: readonly string[]
}>

export type InboxRuleActions = Readonly<{
  move_to?: string
  add_label?: string
  archive?: true
  mark_read?: true
}>

export type InboxRule = Readonly<{ conditions: InboxRuleConditions; actions: InboxRuleActions }>

/** The folder that a rule moves mail to. Gmail has no folders, so there a label counts if the mail also leaves the inbox. */
export const destinationOf = (
  provider: Mailbox['provider'],
  { move_to, add_label, archive }: InboxRuleActions,
): string | undefined => move_to ?? (provider === 'gmail' && archive ? add_label : undefined)

/** Rules with the same effect in the same account have the same key. The key is stored, so it must not change. */
export const inboxRuleKey = ({ account, provider }: Mailbox, { conditions, actions }: InboxRule): string => {
  const sameName = (name = ''): string => (provider === 'gmail' ? name.toLowerCase() : name)
  const destination = destinationOf(provider, actions)
  return JSON.stringify([
    account.toLowerCase(),
    provider,
    distinctValues(conditions.from),
    distinctValues(conditions.subject_contains_any),
    sameName(destination),
    destination ? '' : sameName(actions.add_label),
    !destination && actions.archive === true,
    actions.mark_read === true,
  ])
}

const distinctValues = (values: readonly string[] = []): readonly string[] =>
  [...new Set(values.map(value => value.trim().toLowerCase()))].sort()
