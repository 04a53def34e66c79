// Describes in one line what a proposal would change beside the text.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { AiWriteV2Preview, AppliedDraft } from '../panel-state.ts'

/**
 * An applied draft fits this type as well, so the proposed and the old recipients can be read
 * alike.
 */
type Recipients = Readonly<Record<'to' | 'cc' | 'bcc', readonly string[]>>

/**
 * Goes by the flags and does not compare values, so a subject set to what it was is still
 * described. The result is an empty string when neither flag is set.
 */
export const describeEnvelope = (applied: AppliedDraft, before: Recipients): string => {
  const { t } = i18n.global
  const { subject, changed } = applied
  return [
    ...(changed.subject
      ? [`${t('aiWrite.v2.subjectChanged')} ${subject || t('aiWrite.v2.emptyValue')}`]
      : []),
    ...(changed.recipients
      ? [`${t('aiWrite.v2.recipientsChanged')} ${describeRecipients(applied, before)}`]
      : []),
  ].join(' · ')
}

/** Lists the new values without their labels. */
export const listEnvelopeChanges = ({
  applied,
  before,
}: AiWriteV2Preview): Readonly<Partial<Record<'subject' | 'to' | 'cc' | 'bcc', string>>> => ({
  ...(applied.changed.subject && { subject: applied.subject }),
  ...(applied.changed.recipients &&
    Object.fromEntries(
      shownRecipientFields(applied, before).map(field => [field, applied[field].join(', ')]),
    )),
})

/** Cc and Bcc count only where there is or was somebody. */
const shownRecipientFields = (proposed: Recipients, before: Recipients) =>
  (['to', 'cc', 'bcc'] as const).filter(
    field => field === 'to' || proposed[field].length > 0 || before[field].length > 0,
  )

/**
 * The old lists only decide which fields appear. A Cc that loses its last address is shown with
 * the text for an empty value, while a Bcc that is empty before and after is left out. One flag
 * covers the three lists, so an unchanged one can be listed too.
 */
const describeRecipients = (proposed: Recipients, before: Recipients): string => {
  const { t } = i18n.global
  return shownRecipientFields(proposed, before)
    .map(field => `${t(`aiWrite.v2.${field}`)} ${proposed[field].join(', ') || t('aiWrite.v2.emptyValue')}`)
    .join(' · ')
}
