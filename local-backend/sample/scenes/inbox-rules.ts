/*
 * Turns a fixed list of filter proposals into a JSON block inside a chat message, which the user
 * can edit. Each proposal is tried on the messages of the chosen mailbox, so the counts and
 * samples come from real matches and not from the script. The mailbox is chosen first, since its
 * provider also decides how an action is expressed.
 */
import { INBOX_RULES_FENCE, MAX_SAMPLES } from '#shared/agent/rule-formats.ts'
import { type InboxFilter, matchesFilter } from '../../agent/rules/inbox-filters.ts'
import { senderText } from '../../agent/rules/rule-matches.ts'
import type { Scene } from '../../agent/scene.ts'
import type { Mailbox } from '../../mail/mailbox.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { OWEN } from '../recent/people.ts'

type Proposal = Readonly<{
  name?: string
  from?: readonly string[]
  words?: readonly string[]
  actions: InboxFilter['actions']
  warning?: string
}>

const WINDOW_DAYS = 30
const DAY_MS = 86_400_000

const PROPOSALS: readonly Proposal[] = [
  {
    name: 'Newsletters and offers',
    from: [
      'letter@saltworks.example',
      'news@harbourbooks.example',
      'weekly@paperandtype.example',
      'letters@slowkitchen.example',
      'hello@northline.example',
      'nowosci@podzurawiem.example',
    ],
    actions: { add_label: 'Newsletters', archive: true },
  },
  { words: ['invoice', 'receipt', 'bill'], actions: { move_to: 'Invoices' } },
  { from: ['booking@tidewater.example'], actions: { add_label: 'Travel' } },
  {
    from: ['orders@fenwick-timber.example', 'orders@northline.example'],
    words: ['order', 'on their way'],
    actions: { move_to: 'Deliveries', mark_read: true },
  },
  {
    from: [OWEN.address],
    actions: { archive: true },
    warning: 'Owen writes to you himself. You would no longer see his questions in the inbox.',
  },
]

/** Proposes filters for the Gmail mailbox, or for Outlook if the prompt names it. */
const inboxRules: Scene = {
  name: 'inbox rules',
  async play(agent) {
    // Matches "Outlook" in upper or lower case, but only as a whole word.
    const mailbox = agent.store.of(mailboxes).of(/\boutlook\b/i.test(agent.prompt) ? 'outlook' : 'gmail')
    // The ids count from one in the order of PROPOSALS, so the five rules become r1 to r5.
    const proposal = {
      account: mailbox.owner.address,
      provider: mailbox.provider,
      window_days: WINDOW_DAYS,
      rules: PROPOSALS.map((rule, index) => ({ id: `r${index + 1}`, ...describeRule(rule, mailbox) })),
    }
    await agent.say(
      `These rules would keep your inbox smaller. Untick what you do not want.\n\n${INBOX_RULES_FENCE}\n${JSON.stringify(proposal, undefined, 2)}\n\`\`\``,
    )
  },
}

/**
 * The empty defaults give each rule both lists of conditions, even if its proposal names only one.
 * A missing name stays undefined, and JSON.stringify then leaves it out.
 */
const describeRule = ({ name, from = [], words = [], actions, warning }: Proposal, mailbox: Mailbox) => {
  const inbox = mailbox.folderId('inbox')
  const conditions = { from: [...from], subject_contains_any: [...words] }
  // Thirty days are 2,592,000,000 milliseconds, counted back from now. The same conditions that
  // are shown to the user do the matching, so the counts fit the rule.
  const caught = mailbox.messages
    .filter(({ date }) => date > Date.now() - WINDOW_DAYS * DAY_MS)
    .filter(message => matchesFilter({ conditions }, message))
  // For Outlook, a label replaces the whole set of actions: { add_label: 'Newsletters', archive:
  // true } becomes { move_to: 'Newsletters' }.
  const { add_label: label } = actions
  return {
    name,
    conditions,
    // Outlook has folders and no labels.
    actions: label && mailbox.provider === 'outlook' ? { move_to: label } : actions,
    match_count: caught.length,
    inbox_count: caught.filter(({ folderIds }) => folderIds.includes(inbox)).length,
    samples: caught.slice(0, MAX_SAMPLES).map(message => ({
      id: message.id,
      from: senderText(message.from),
      subject: message.subject,
      date: new Date(message.date).toLocaleDateString('en-US', { month: 'short', day: 'numeric' }),
    })),
    ...(warning && { warning, needs_ack: true }),
  }
}

export default inboxRules
