// A rule that the mail provider itself runs, and how the same rule is known again.

export type Mailbox = Readonly<{
  /** Its address. */
  account: string
  provider: 'gmail' | 'outlook'
}>

/** Mail has to fit each list that there is, with one of its texts. Named as the agent and the server name them. */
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

/** Gmail has no folders: a label without the inbox is one. */
export const destinationOf = (
  provider: Mailbox['provider'],
  { move_to, add_label, archive }: InboxRuleActions,
): string | undefined => move_to ?? (provider === 'gmail' && archive ? add_label : undefined)

/** The same for rules that do the same in the same mailbox. It is stored with what the user has decided. */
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
