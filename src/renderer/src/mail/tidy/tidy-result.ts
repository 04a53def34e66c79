// Summarises the result of a tidy-up over the plans of all accounts.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import { senderLabel } from '#shared/mail/recipients.ts'
import type { TidyApplyResult, TidyPlan } from '#shared/mail/tidy.ts'
import { sumOf } from '#shared/sum-of.ts'
import type { TidyRecap } from '../list/list-types.ts'

/**
 * The result names mail by id only, so the plan is kept beside it to look up subjects and the
 * account.
 */
export type AppliedPlan = Readonly<{ plan: TidyPlan; result: TidyApplyResult }>

type Destinations = TidyRecap['destinations']

export type TidySummary = Readonly<{
  moved: number
  /** Changes that still wait for the server. They count as done. */
  pending: number
  /**
   * Single messages that failed within an applied plan. Mail of a plan that failed as a whole is
   * not counted here.
   */
  failed: number
  created: number
  /** Plans that failed as a whole. */
  hardFailures: number
  /** The plans that can be undone. */
  planIds: readonly string[]
  text: string
  subtext?: string
  /** Whether anything has failed. */
  partial: boolean
}>

const RESULT_DEST_SHOWN = 3
const FAILED_SHOWN = 3
const SEPARATOR = ' · '

/**
 * Adds up the results of all accounts and words them. With 2 moved, 1 pending and 1 failed, the
 * headline counts 3 as done and uses the partial wording. Pending changes alone do not make a
 * result partial.
 */
export const composeResult = (applied: readonly AppliedPlan[], hardFailures: number): TidySummary => {
  const results = applied.map(({ result }) => result)
  const failedIds = results.flatMap(({ failed }) => failed.map(({ emailId }) => emailId))
  const counts = {
    moved: sumOf(results.map(({ moved }) => moved)),
    pending: sumOf(results.map(({ pending }) => pending)),
    failed: failedIds.length,
    created: sumOf(results.map(({ createdFolders }) => createdFolders)),
    hardFailures,
  }
  const partial = counts.failed > 0 || hardFailures > 0
  const destinations = mergeDestinations(applied)
  // Parts with nothing to say are empty strings and are filtered out, so no stray separator
  // appears. The failed mail is named through a callback, which runs only if the remainder is
  // about failures.
  const details = [
    describeDestinations(destinations),
    counts.created > 0 ? translateCount('mail.tidy.resultCreated', counts.created) : '',
    describeRemainder(counts, () => nameEmails(applied, failedIds.slice(0, FAILED_SHOWN))),
  ].filter(Boolean)
  return {
    ...counts,
    planIds: results.filter(({ moved, pending }) => moved + pending > 0).map(({ planId }) => planId),
    text: writeHeadline(destinations, counts.moved + counts.pending, counts.failed, partial),
    ...(details.length > 0 && { subtext: details.join(SEPARATOR) }),
    partial,
  }
}

/** Adds up folders with the same name in several accounts. The largest number comes first. */
export const mergeDestinations = (applied: readonly AppliedPlan[]): Destinations => {
  // Groups by name because folder ids differ in meaning between accounts: Bills with 2 and Bills
  // with 3 become one entry with 5.
  const byName = Map.groupBy(
    applied.flatMap(({ result }) => result.destinations),
    ({ folderName }) => folderName,
  )
  const merged = [...byName].map(([folderName, parts]) => {
    // A merged entry keeps the first id found, and has no `folderId` at all if no part brings one.
    const folderId = parts.find(part => part.folderId)?.folderId
    return { folderName, count: sumOf(parts.map(({ count }) => count)), ...(folderId && { folderId }) }
  })
  // The sort is stable, so folders with equal counts stay in the order of the results.
  return merged.toSorted((one, other) => other.count - one.count)
}

const writeHeadline = (
  [first, ...others]: Destinations,
  done: number,
  failed: number,
  partial: boolean,
): string => {
  // The ending completes the translation key, so each of the three headlines needs a text with and
  // without `Partial`.
  const ending = partial ? 'Partial' : ''
  if (!first) return translateCount(`mail.tidy.result${ending}`, done, { failed })
  if (others.length === 0)
    return translateCount(`mail.tidy.resultTo${ending}`, done, { folder: first.folderName, failed })
  return translateCount(`mail.tidy.resultToMany${ending}`, done, {
    k: i18n.global.n(others.length + 1),
    failed,
  })
}

/** Lists the folders. Empty for a single one, which the headline names. */
const describeDestinations = (destinations: Destinations): string => {
  if (destinations.length < 2) return ''
  const shown = destinations
    .slice(0, RESULT_DEST_SHOWN)
    .map(({ folderName, count }) => i18n.global.t('mail.tidy.resultDest', { folder: folderName, n: count }))
  // Five folders give three names and a closing part for the other 2.
  const more = destinations.length - shown.length
  return [...shown, ...(more > 0 ? [translateCount('mail.tidy.resultDestMore', more)] : [])].join(SEPARATOR)
}

/**
 * Gives one reason at most, the gravest first: failed messages, then failed accounts, then pending
 * changes. "Nothing moved" is reached only when all of these are zero.
 */
const describeRemainder = (
  { moved, pending, failed, hardFailures }: Omit<TidySummary, 'planIds' | 'text' | 'partial'>,
  nameFailed: () => string,
): string => {
  if (failed > 0) return translateCount('mail.tidy.resultFailedList', failed, { list: nameFailed() })
  if (hardFailures > 0) return translateCount('mail.tidy.resultAccountsFailed', hardFailures)
  if (pending > 0) return translateCount('mail.tidy.resultPending', pending)
  return moved === 0 ? i18n.global.t('mail.tidy.resultNothingMoved') : ''
}

/**
 * Unsure mail is searched too, since the user may have given it a folder.
 */
const nameEmails = (applied: readonly AppliedPlan[], emailIds: readonly string[]): string => {
  const emails = applied.flatMap(({ plan }) => [
    ...plan.groups.flatMap(group => group.emails),
    ...plan.unsure,
  ])
  return emailIds
    .map(id => {
      const email = emails.find(({ emailId }) => emailId === id)
      // `||` also skips an empty subject, so the sender stands in, and at last the bare id.
      return email?.subject || senderLabel(email?.from) || id
    })
    .join(SEPARATOR)
}

/**
 * The count is passed twice: as `n` for the text, and as the last argument to choose the plural
 * form.
 */
const translateCount = (key: string, count: number, values: Readonly<Record<string, unknown>> = {}): string =>
  i18n.global.t(key, { n: count, ...values }, count)
