// What the agent, the server and the windows write to each other about rules. The agent has learned these texts, and rules
// that are stored hold them: they never change.

/** Opens the block in which the agent proposes a rule for the assistant. The last good one of a message counts. */
export const EMAIL_RULE_FENCE = '```email_rule'
/** Opens the block in which the agent proposes rules for the mailbox itself. The last one of a message counts. */
export const INBOX_RULES_FENCE = '```inbox_rules'
/** Opens the block of a stored rule that says what is done to the mail without the agent. */
export const QUICK_ACTION_FENCE = '```quick_action'

/** Open the lines that a conversation reads back from its own first message. */
export const RULE_TARGET_MARKER = '[email-rule-target]'
export const RULE_AGENT_MARKER = '[email-rule-agent]'
/** Opens the list of what a new rule can do. */
export const RULE_CATALOG_MARKER = '[smart-rule-catalog-v1]'

/** What a rule can do to mail without the agent. */
export const FAST_VERBS = [
  'forward',
  'delete',
  'archive',
  'mark_read',
  'mark_unread',
  'star',
  'mark_spam',
] as const
/** The same, with the name of a folder or label. */
export const NAMED_VERBS = ['move_to_folder', 'add_label', 'remove_label'] as const
/** Decide where the mail ends up: a rule has one of them at most. */
export const LOCATION_VERBS = ['archive', 'delete', 'mark_spam', 'move_to_folder'] as const

export const MAX_STEPS = 5
export const MAX_FORWARD_RECIPIENTS = 5
/** Messages that a proposed rule for the mailbox shows as examples. */
export const MAX_SAMPLES = 20
