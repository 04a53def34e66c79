// Reads what a second classifier says about something that has a category already. A server sends this only to users
// who compare the two, and perhaps only in part.

import { getNumberFormat } from '#renderer/core/i18n/i18n.ts'
import type { SecondOpinion } from '#shared/types/email-brain.ts'

export const hasZaraAnswer = (record: SecondOpinion): boolean => zaraPick(record) !== ''

/** The category that the classifier would choose. */
export const zaraPick = ({ zaraCategoryName, zaraCategoryId }: SecondOpinion): string =>
  zaraCategoryName ?? zaraCategoryId ?? ''

/** Returns a whole percentage, or an empty text if the classifier does not say how sure it is. */
export const zaraConfidenceText = ({ zaraConfidence }: SecondOpinion, locale: string): string =>
  zaraConfidence === undefined ? '' : getNumberFormat(locale, { style: 'percent' }).format(zaraConfidence)

/**
 * Whether the classifier agrees with the category. The server knows best, as the category may show in another language
 * than the classifier names it.
 */
export const zaraAgrees = (record: SecondOpinion, category: string): boolean =>
  record.zaraAgreement ?? zaraPick(record).toLowerCase() === category.toLowerCase()
