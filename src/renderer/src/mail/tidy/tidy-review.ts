// Applies the user's corrections to a plan: which mail moves where, and what stays.

import { computed, reactive } from 'vue'
import type { TidyDestination, TidyPlan, TidyPlanEmail, TidySelection } from '#shared/mail/tidy.ts'
import type { CheckState } from '../list/list-types.ts'

/** `key` is unique over the plans of all accounts. `originId` is null for mail that the assistant was unsure about. */
export type ReviewRow = Readonly<{
  key: string
  email: TidyPlanEmail
  originId: string | null
  destinationId: string | null
}>

export type ReviewGroup = Readonly<{ key: string; folder: TidyDestination; rows: readonly ReviewRow[] }>

export type PlanReview = Readonly<{
  plan: TidyPlan
  destinations: readonly TidyDestination[]
  groups: readonly ReviewGroup[]
  unsure: readonly ReviewRow[]
}>

/** The destination of a message that the user wants to leave in its folder. */
export const STAYS = ''

/** Makes an id unique, as ids are valid only within their plan. */
export const keyInPlan = (planId: string, id: string): string => `${planId}\0${id}`

/** Builds the corrected plan. `choices` are the folders that the user has chosen, by the key of the row. */
export const reviewPlan = (plan: TidyPlan, choices: ReadonlyMap<string, string>): PlanReview => {
  const destinations = listDestinations(plan)
  const knownIds = new Set(destinations.map(({ id }) => id))
  const toRow = (email: TidyPlanEmail, originId: string | null): ReviewRow => {
    const key = keyInPlan(plan.planId, email.emailId)
    const choice = choices.get(key)
    return { key, email, originId, destinationId: choice && knownIds.has(choice) ? choice : originId }
  }
  const planned = plan.groups.flatMap(({ emails, folderId }) => emails.map(email => toRow(email, folderId)))
  const unplanned = plan.unsure.map(email => toRow(email, null))

  // A group keeps its place, also when all its mail is moved elsewhere.
  const rowsByFolder = new Map<string, ReviewRow[]>(plan.groups.map(({ folderId }) => [folderId, []]))
  for (const row of [...planned, ...unplanned]) {
    if (row.destinationId === null) continue
    const rows = rowsByFolder.get(row.destinationId)
    if (rows) rows.push(row)
    else rowsByFolder.set(row.destinationId, [row])
  }
  const folderById = new Map(destinations.map(folder => [folder.id, folder]))
  return {
    plan,
    destinations,
    groups: [...rowsByFolder].flatMap(([folderId, rows]) => {
      const folder = folderById.get(folderId)
      return folder ? [{ key: keyInPlan(plan.planId, folderId), folder, rows }] : []
    }),
    unsure: unplanned.filter(({ destinationId }) => destinationId === null),
  }
}

const listDestinations = ({ destinationFolders = [], groups }: TidyPlan): readonly TidyDestination[] => {
  const ids = new Set(destinationFolders.map(({ id }) => id))
  const missing = groups.filter(({ folderId }) => !ids.has(folderId))
  return [
    ...destinationFolders,
    ...missing.map(({ folderId: id, folderName: name, isNew }) => ({ id, name, ...(isNew && { isNew }) })),
  ]
}

export type TidyReview = ReturnType<typeof useTidyReview>

export const useTidyReview = (plans: () => readonly TidyPlan[]) => {
  const untickedKeys = reactive(new Set<string>())
  const choices = reactive(new Map<string, string>())
  /** The open groups, and the plans whose list of unsure mail is open. */
  const openKeys = reactive(new Set<string>())

  const reviews = computed(() => plans().map(plan => reviewPlan(plan, choices)))
  const isTicked = ({ key }: ReviewRow): boolean => !untickedKeys.has(key)
  const countTicked = ({ rows }: ReviewGroup): number => rows.filter(isTicked).length

  const setTicked = ({ key }: ReviewRow, isWanted: boolean): void => {
    if (isWanted) untickedKeys.delete(key)
    else untickedKeys.add(key)
  }

  return {
    reviews,
    openKeys,
    isTicked,
    countTicked,
    tickedTotal: computed(() =>
      reviews.value.reduce(
        (total, { groups }) => total + groups.reduce((sum, group) => sum + countTicked(group), 0),
        0,
      ),
    ),

    reset(): void {
      for (const choice of [untickedKeys, choices, openKeys]) choice.clear()
    },

    toggleOpen(key: string): void {
      if (!openKeys.delete(key)) openKeys.add(key)
    },

    toggleRow: (row: ReviewRow): void => setTicked(row, !isTicked(row)),

    toggleGroupRows(group: ReviewGroup): void {
      const isWanted = countTicked(group) < group.rows.length
      for (const row of group.rows) setTicked(row, isWanted)
    },

    groupCheckState(group: ReviewGroup): CheckState {
      const ticked = countTicked(group)
      if (ticked === 0) return 'empty'
      return ticked === group.rows.length ? 'checked' : 'partial'
    },

    /** Changes the folder of a message, and selects it: the user wants it moved. */
    chooseDestination(row: ReviewRow, folderId: string): void {
      choices.set(row.key, folderId)
      setTicked(row, true)
    },

    listSelections: ({ groups }: PlanReview): readonly TidySelection[] =>
      groups
        .map(({ folder, rows }) => ({
          folderId: folder.id,
          emailIds: rows.filter(isTicked).map(({ email }) => email.emailId),
        }))
        .filter(({ emailIds }) => emailIds.length > 0),
  }
}
