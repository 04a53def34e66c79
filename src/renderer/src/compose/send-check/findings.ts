// Prepares the findings of a review for its dialog. All texts may come from the server or the message.

import type { SendCheckInput } from '#shared/send-check/draft.ts'
import type { SendCheckFinding, SendCheckResult } from '#shared/send-check/result.ts'
import type { SendCheckAction } from './session-contract.ts'

export type SendCheckDialogDraft = Pick<SendCheckInput, 'attachments' | 'to' | 'cc' | 'bcc'>

export type Translate = (key: string) => string

type Fact = Readonly<{ label: string; value: string }>

export type FindingRow = Readonly<{
  title: string
  detail: string
  /** The words of the message that have caused the finding. May be empty. */
  evidence: string
  facts: readonly Fact[]
  action: SendCheckAction
}>

/** Findings with one cause. */
export type FindingGroup = Readonly<{
  primary: FindingRow
  members: readonly FindingRow[]
  evidence: string
  actions: readonly SendCheckAction[]
}>

type Reminder = Extract<SendCheckFinding, { kind: 'reminder' }>

/**
 * Categories without an entry fall back to 'body' in sendCheckAction, so a new category needs a
 * line here only when the body is the wrong place for it.
 */
const ACTIONS: Partial<Record<SendCheckFinding['category'], SendCheckAction>> = {
  attachment: 'attachment',
  document_mismatch: 'attachment',
  missing_inline_image: 'attachment',
  sender: 'sender',
  recipient: 'recipients',
  missing_recipient: 'recipients',
  reply_all: 'recipients',
  subject_missing: 'subject',
  subject_mismatch: 'subject',
}

export const sendCheckAction = ({ category }: Pick<SendCheckFinding, 'category'>): SendCheckAction =>
  ACTIONS[category] ?? 'body'

/**
 * The title always comes from the category, while a detail in the finding wins over the translated
 * one. Only a missing detail is replaced: an empty string stays empty.
 */
export const describeReminder = (
  { category, detail }: Reminder,
  t: Translate,
): Readonly<{ title: string; detail: string }> => ({
  title: t(`sendCheck.reminders.${category}.title`),
  detail: detail ?? t(`sendCheck.reminders.${category}.detail`),
})

export const groupFindings = (
  { findings, reminderGroups }: SendCheckResult,
  draft: SendCheckDialogDraft | null,
  t: Translate,
): readonly FindingGroup[] => {
  // Keeps one row for each finding in the same order, because findingIndexes point into this list.
  const rows = findings.map(finding => describeFinding(finding, draft, t))
  const groups = reminderGroups ?? rows.map((_, index) => ({ findingIndexes: [index], evidence: '' }))
  return groups.flatMap(({ findingIndexes, evidence }) => {
    // An index without a row adds nothing. With three findings, [2, 5] gives only the third.
    const members = findingIndexes.flatMap(index => rows[index] ?? [])
    const [primary] = members
    // A group whose indexes all miss is dropped, so a returned group has a primary row and at
    // least one action.
    if (!primary) return []
    // The Set keeps the order of first use: recipients, body, recipients becomes recipients, body.
    const actions = [...new Set(members.map(({ action }) => action))]
    return { primary, members, evidence: evidence || primary.evidence, actions }
  })
}

const describeFinding = (
  finding: SendCheckFinding,
  draft: SendCheckDialogDraft | null,
  t: Translate,
): FindingRow => {
  const action = sendCheckAction(finding)
  if (finding.kind !== 'reminder') {
    const { title, detail } = finding
    return { title, detail, evidence: finding.kind ? '' : finding.evidence, facts: [], action }
  }
  // Facts stand beside the translated text only. A finding with its own detail gets none.
  const facts = draft && finding.detail === undefined ? listFacts(finding, draft, t) : []
  // An empty list passes the test too, so a message with no files and one with inline pictures
  // alone both count as lacking a file. Without a draft this is undefined, and the usual reminder
  // text is used.
  const isFileMissing =
    finding.category === 'attachment' &&
    finding.detail === undefined &&
    draft?.attachments.every(({ inline }) => inline)
  const texts = isFileMissing
    ? {
        title: t('sendCheck.actions.missingAttachmentTitle'),
        detail: t('sendCheck.actions.missingAttachmentDetail'),
      }
    : describeReminder(finding, t)
  return { ...texts, evidence: '', facts, action }
}

const listFacts = ({ category }: Reminder, draft: SendCheckDialogDraft, t: Translate): readonly Fact[] => {
  if (category === 'attachment') {
    const files = draft.attachments.filter(({ inline }) => !inline).map(({ filename }) => filename)
    return [{ label: t('sendCheck.simulation.attachments'), value: files.join(' · ') || '0' }]
  }
  if (category !== 'missing_recipient') return []
  return (['to', 'cc', 'bcc'] as const).map(field => ({
    label: t(`compose.${field}`),
    value: draft[field].join(', ') || '—',
  }))
}
