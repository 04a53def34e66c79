// Previews and stores the rules of the assistant, and lists what they have done.

import { z } from 'zod'
import { sameEmail } from '#shared/mail/addresses.ts'
import { RULE_RUN_MODES } from '#shared/types/email-rules.ts'
import { InboxFilter, inboxFilters } from '../../agent/rules/inbox-filters.ts'
import { listMatchingThreads, senderText } from '../../agent/rules/rule-matches.ts'
import { RETENTION_DAYS, ruleRuns } from '../../agent/rules/rule-runs.ts'
import { commitRule, readReceipt } from '../../agent/rules/smart-rules.ts'
import { assistantRoute } from '../../ai/assistant-route.ts'
import { ownSkills } from '../../ai/brain/own-skills.ts'
import { json } from '../../answers.ts'
import { missingPermissions } from '../../mail/accounts.ts'
import type { Mailbox } from '../../mail/mailbox.ts'
import { mailboxes } from '../../mail/mailboxes.ts'

const SKILLS = '/api/inbox-brain/email-skill'

/**
 * Both numbers must be at least 1. "days" limits the search itself, "limit" just the matches that
 * are sent back.
 */
const Preview = z.object({
  condition: z.string(),
  actions: z.array(z.string()),
  days: z.int().positive(),
  limit: z.int().positive(),
})

const FilledText = z.string().trim().min(1)
/**
 * "confirmed" must be literally true, so a commit without the user's consent fails while the body
 * is read. The required texts are trimmed first, which makes a title of spaces invalid.
 */
const Commit = z.object({
  request_id: FilledText,
  confirmed: z.literal(true),
  title: FilledText,
  trigger_condition: FilledText,
  action_body_md: FilledText,
  run_mode: z.enum(RULE_RUN_MODES),
  dezarud_agent_id: z.string().optional(),
  slug: z.string().optional(),
  expected_revision: z.string().optional(),
})

/**
 * Query values arrive as strings, hence the coercion: "40" becomes 40. Values such as "abc" or a
 * negative offset are rejected.
 */
const Page = z.object({
  limit: z.coerce.number().int().positive().default(20),
  offset: z.coerce.number().int().nonnegative().default(0),
  rule_slug: z.string().optional(),
  statuses: z.string().optional(),
})

/**
 * Loose objects keep their unknown fields, which InboxFilter needs when it parses each rule later.
 * A strict reading here would make one bad rule fail without its id in the answer.
 */
const FilterBatch = z.object({
  account: z.string(),
  provider: z.string(),
  rules: z.array(z.looseObject({ id: z.string() })),
  apply_to_existing: z.boolean(),
  existing_only: z.boolean().default(false),
})

/** Returns the address at which the user allows Vedovud to create rules in a mailbox. */
const permissionPage = ({ provider }: Mailbox): string =>
  provider === 'gmail'
    ? '/api/oauth/google/incremental?scopes=gmail%2Crules'
    : '/api/oauth/microsoft/incremental?scopes=email%2Crules'

export default [
  assistantRoute(`POST ${SKILLS}/preview`, (request, store) => {
    const { condition, actions, days, limit } = request.readBody(Preview)
    // Holds all matches, uncut. With 30 matches and a limit of 10 the answer lists 10 and still
    // gives 30 as total_matched.
    const matches = listMatchingThreads(store, condition, days)
    return json({
      matches: matches.slice(0, limit).map(({ threadId, subject, from, snippet, date }) => ({
        thread_id: threadId,
        subject,
        from: senderText(from),
        snippet,
        date: new Date(date).toISOString(),
        would_do: actions.join('; '),
      })),
      total_matched: matches.length,
      complete: true,
    })
  }),

  assistantRoute(`POST ${SKILLS}/rules/commit`, (request, store) => {
    const commit = request.readBody(Commit)
    store.of(ruleRuns)
    return commitRule(store, {
      requestId: commit.request_id,
      slug: commit.slug,
      expectedRevision: commit.expected_revision,
      // Own skills and rules keep their schedules in one collection by slug. A rule with the slug
      // of an own skill would share its schedule, so commitRule gets this test to avoid such
      // slugs.
      isTaken: slug => store.of(ownSkills).get(slug) !== undefined,
      content: {
        title: commit.title,
        triggerCondition: commit.trigger_condition,
        actionBodyMd: commit.action_body_md,
        runMode: commit.run_mode,
        dezarudAgentId: commit.dezarud_agent_id,
      },
    })
  }),

  assistantRoute(`GET ${SKILLS}/rules/receipts/{requestId}`, (request, store) =>
    readReceipt(store, String(request.parameters.requestId)),
  ),

  assistantRoute(`GET ${SKILLS}/activity`, (request, store) => {
    const { limit, offset, rule_slug: slug = '', statuses } = request.readQuery(Page)
    // "statuses" is a list with commas, so "a,b" becomes two entries. If it is absent, the key is
    // left out entirely and list gets no status filter.
    const runs = store.of(ruleRuns).list({ slug, ...(statuses && { statuses: statuses.split(',') }) })
    // The whole list is at hand, so the page is a slice of it. With 45 runs, limit 20 and offset
    // 20, it holds runs 20 to 39, and has_more is true because 45 exceeds 40.
    return json({
      runs: runs.slice(offset, offset + limit),
      has_more: runs.length > offset + limit,
      limit,
      offset,
      retention_days: RETENTION_DAYS,
      capabilities: { dezarud_delegation: true },
    })
  }),

  assistantRoute('POST /api/vu-zodar/inbox-rules/batch-create', (request, store) => {
    const batch = request.readBody(FilterBatch)
    const mailbox = store.of(mailboxes).all.find(({ owner }) => sameEmail(owner.address, batch.account))
    if (!mailbox) return json({ error_code: 'ACCOUNT_NOT_FOUND' }, 400)
    // IMAP mailboxes are refused even if the request names that provider too. For the others, the
    // named provider must be the mailbox's own.
    if (mailbox.provider === 'imap' || mailbox.provider !== batch.provider)
      return json({ error_code: 'UNSUPPORTED_PROVIDER' }, 400)
    // A rule that doesn't parse gets an undefined filter instead of an exception, which keeps its
    // id for the error.
    const rules = batch.rules.map(rule => ({ id: rule.id, filter: InboxFilter.safeParse(rule).data }))
    const unusable = rules.find(({ filter }) => !filter)
    // One unusable rule refuses the whole batch. This happens before anything is added, so no part
    // of the batch is left behind.
    if (unusable) return json({ error_code: 'INVALID_RULE', rule_id: unusable.id }, 400)

    // Without the permission, every rule is reported as denied and none is stored. The address
    // lets the client ask the user for it.
    if (store.of(missingPermissions).get(mailbox.accountId)?.includes('rules'))
      return json({
        results: rules.map(({ id }) => ({ id, status: 'permission_denied' })),
        reauth: { oauth_url: permissionPage(mailbox) },
      })
    const filters = store.of(inboxFilters)
    const results = rules.flatMap(({ id, filter }) => {
      // Can't happen after the check above, but the compiler doesn't know that the filter is
      // present.
      if (!filter) return []
      // Must be asked before the filter is added, or each one would count as known.
      const isKnown = filters.has(mailbox, filter)
      // With existing_only an unknown filter is reported as failed and not created, while the rest
      // of the batch goes on.
      if (!isKnown && batch.existing_only) return [{ id, status: 'failed' }]
      filters.add(mailbox, filter)
      return [
        {
          id,
          status: isKnown ? 'already_exists' : 'created',
          ...(batch.apply_to_existing && {
            backfill: { ok: true, processed: filters.applyToInbox(mailbox, filter) },
          }),
        },
      ]
    })
    return json({ results })
  }),
]
