// What the agent, the server and the windows write to each other about rules. The agent has learned these
// texts, and rules that are stored contain them, so they must never change.

/** Opens the block in which the agent proposes a rule for the assistant. The last good one of a message counts. */
export const EMAIL_RULE_FENCE = '```email_rule'
/** Opens the block in which the agent proposes rules for the mailbox itself. The last one of a message counts. */
export const INBOX_RULES_FENCE = '```inbox_rules'
/** Opens the block of a stored rule that says what is done to the mail without the agent. */
export const QUICK_ACTION_FENCE = '```quick_action'

/** Mark lines in a conversation's first message that the conversation reads back later. */
export const RULE_TARGET_MARKER = '[email-rule-target]'
export const RULE_AGENT_MARKER = '[email-rule-agent]'
/** Opens the list of actions that a new rule can take. */
export const RULE_CATALOG_MARKER = '[smart-rule-catalog-v1]'

/** Actions that a rule can take on mail without the agent. */
export const FAST_VERBS = [
  'forward',
  'delete',
  'archive',
  'mark_read',
  'mark_unread',
  'star',
  'mark_spam',
] as const
/** Actions that also need the name of a folder or label. */
export const NAMED_VERBS = ['move_to_folder', 'add_label', 'remove_label'] as const
/** Actions that decide where the mail ends up. A rule has at most one of them. */
export const LOCATION_VERBS = ['archive', 'delete', 'mark_spam', 'move_to_folder'] as const

export const MAX_STEPS = 5
export const MAX_FORWARD_RECIPIENTS = 5
/** Limits the example messages that a proposed mailbox rule shows. */
export const MAX_SAMPLES = 20
