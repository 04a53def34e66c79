// Stores the ledger of a conversation on this device. It survives a sign-out, which is safe because its key contains the
// project's id, and no two users share one.

import { getLogger } from '#renderer/core/logger.ts'
import { isRecord, messageOf, parseJson } from '#shared/outside-values.ts'
import { filledText, finiteNumber, omitUndefined, recordOf, wireList, wordOf } from '#shared/read-fields.ts'
import { INBOX_RULE_STATUSES } from '#shared/types/email-rules.ts'
import type { InboxRulesBatch, InboxRulesLedger, LedgerRow, LedgerRule } from './ledger.ts'
import { countIn, PROVIDERS, parseRule } from './proposal.ts'
import { inboxRuleKey, type Mailbox } from './rule-key.ts'

const PREFIX = 'vedovud.inboxRules:'

const log = getLogger('InboxRules')

/** Returns an empty ledger when no valid one is stored. `scope` is the conversation's project. */
export const readInboxRulesLedger = (scope: string): InboxRulesLedger => {
  const { batches, ticks } = recordOf(parseJson(readText(scope)))
  return {
    batches: wireList(batches).flatMap(batch => parseBatch(recordOf(batch)) ?? []),
    ticks: Object.fromEntries(
      Object.entries(recordOf(ticks)).filter(
        (entry): entry is [string, boolean] => typeof entry[1] === 'boolean',
      ),
    ),
  }
}

/** Does nothing while the conversation has no project. */
export const writeInboxRulesLedger = (scope: string, ledger: InboxRulesLedger): void => {
  if (!scope) return
  try {
    localStorage.setItem(PREFIX + scope, JSON.stringify(ledger))
  } catch (error) {
    // The rules exist in the mailbox anyway, and the window remembers them until it closes.
    log.warn(`[InboxRules] ledger not stored reason:${messageOf(error)}`)
  }
}

const readText = (scope: string): string => {
  try {
    return (scope && localStorage.getItem(PREFIX + scope)) || ''
  } catch (error) {
    log.warn(`[InboxRules] ledger not read reason:${messageOf(error)}`)
    return ''
  }
}

const parseBatch = (batch: Readonly<Record<string, unknown>>): InboxRulesBatch | null => {
  const [anchor, account] = [filledText(batch.anchor), filledText(batch.account)]
  const provider = wordOf(PROVIDERS, batch.provider)
  const kind = wordOf(['create', 'backfill'], batch.kind)
  const at = finiteNumber(batch.at)
  if (!anchor || !account || !provider || !kind || at === undefined) return null
  const mailbox = { account, provider }
  return {
    ...mailbox,
    anchor,
    at,
    kind,
    rows: wireList(batch.rows).flatMap(row => parseRow(mailbox, recordOf(row)) ?? []),
    skipped: wireList(batch.skipped).flatMap(rule => parseLedgerRule(mailbox, recordOf(rule)) ?? []),
  }
}

const parseRow = (mailbox: Mailbox, row: Readonly<Record<string, unknown>>): LedgerRow | null => {
  const rule = parseLedgerRule(mailbox, row)
  const status = wordOf(INBOX_RULE_STATUSES, row.status)
  if (!rule || !status) return null
  const { backfill } = row
  return omitUndefined({
    ...rule,
    status,
    backfill: isRecord(backfill)
      ? { ok: backfill.ok === true, processed: countIn(backfill.processed) ?? 0 }
      : undefined,
  })
}

const parseLedgerRule = (mailbox: Mailbox, record: Readonly<Record<string, unknown>>): LedgerRule | null => {
  const rule = parseRule(record)
  return (
    rule &&
    omitUndefined({
      key: inboxRuleKey(mailbox, rule),
      ...rule,
      matchCount: countIn(record.matchCount),
      name: filledText(record.name),
      inboxCount: countIn(record.inboxCount),
    })
  )
}
