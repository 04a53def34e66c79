// The categories as the user edits them. One save sends all of them to the server, and their order is their priority.

import { clamp } from '@vueuse/core'
import { computed, ref, shallowRef } from 'vue'
import { localizedFailure } from '#renderer/core/failure-text.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { errorNameOf, messageOf } from '#shared/outside-values.ts'
import { type CategorySnapshot, type InboxCategory, MAX_CATEGORIES } from '#shared/types/email-brain.ts'
import { useEmailBrainStore } from '../brain-store.ts'
import {
  contentOf,
  type DraftCategory,
  type FixOutcome,
  type FixSender,
  findSender,
  hasName,
  matchRows,
  matchSavedRows,
  mergeChangesFromElsewhere,
  type Rows,
  toCategory,
} from './category-rows.ts'

const log = getLogger('Brain')

export const useCategoryDraft = () => {
  const { t } = i18n.global
  const brain = useEmailBrainStore()
  const rows = shallowRef<Rows>([])
  /** Whether the user has no list of their own yet. */
  const isDefault = ref(true)
  const loading = ref(false)
  const loadError = ref(false)
  const saveBusy = ref(false)
  const saveError = ref('')
  const saved = ref(false)
  const edited = ref(false)
  /** The server's list, as far as it is known here. */
  const known = shallowRef<readonly InboxCategory[]>([])
  let defaults: readonly InboxCategory[] = []
  let lastKey = 0

  const isReady = computed(() => !loading.value && !loadError.value)
  const isFull = computed(() => rows.value.length >= MAX_CATEGORIES)

  const toRows = (
    categories: readonly InboxCategory[],
    isStored: boolean,
    earlier: ReadonlyMap<InboxCategory, DraftCategory> = new Map(),
  ): Rows =>
    categories.map(category => {
      lastKey += 1
      return { ...category, isStored, key: earlier.get(category)?.key ?? lastKey }
    })

  const change = (next: Rows): void => {
    rows.value = next
    saved.value = false
    saveError.value = ''
    edited.value = true
  }

  // From the server and back

  const apply = (snapshot: CategorySnapshot): void => {
    const { categories, defaultCategories } = snapshot
    rows.value = toRows(categories, !snapshot.isDefault, matchRows(categories, rows.value))
    isDefault.value = snapshot.isDefault
    defaults = defaultCategories
    edited.value = false
    known.value = categories
  }

  /**
   * Merges the changes of other devices into the rows. Without that a save would undo them, as it replaces the whole
   * list.
   */
  const mergeNewest = (newest: readonly InboxCategory[]): void => {
    rows.value = mergeChangesFromElsewhere(rows.value, known.value, newest, added => toRows(added, true))
    known.value = newest
  }

  const readNewest = async (): Promise<CategorySnapshot | null> => {
    try {
      return (await brain.refreshCategoriesCache()) ?? brain.categoriesCache
    } catch (error) {
      log.warn(`[Brain] Categories not refreshed reason:${messageOf(error)}`)
      return null
    }
  }

  const refreshInBackground = async (): Promise<void> => {
    const newest = await readNewest()
    if (!newest || saveBusy.value) return
    if (edited.value) mergeNewest(newest.categories)
    else apply(newest)
  }

  const load = async (): Promise<void> => {
    loadError.value = false
    if (brain.categoriesCache) {
      apply(brain.categoriesCache)
      void refreshInBackground()
      return
    }
    loading.value = true
    try {
      apply(await brain.getCategories())
    } catch (error) {
      log.warn(`[Brain] Categories not loaded reason:${messageOf(error)}`)
      loadError.value = true
    } finally {
      loading.value = false
    }
  }

  const applySaved = (sent: Rows, stored: readonly InboxCategory[]): void => {
    const matches = matchSavedRows(stored, sent)
    isDefault.value = false
    known.value = stored
    edited.value = rows.value !== sent
    saved.value = !edited.value
    if (!edited.value) {
      rows.value = toRows(stored, true, matches)
      return
    }
    // What the user has written meanwhile stays. Without the new ids the next save would create the new categories
    // again.
    const idOf = new Map([...matches].map(([{ id }, { key }]) => [key, id]))
    rows.value = rows.value.map(row => {
      const id = idOf.get(row.key)
      return id === undefined ? row : { ...row, id: id || row.id, isStored: true }
    })
  }

  /** Saves the list and returns whether the server has stored it. */
  const save = async (): Promise<boolean> => {
    if (!isReady.value || saveBusy.value) return false
    if (!rows.value.some(hasName)) {
      saveError.value = t('emailbrain.categories.errorEmpty')
      return false
    }
    const isSameUser = brain.fence()
    saveBusy.value = true
    saveError.value = ''
    saved.value = false
    try {
      const newest = await readNewest()
      if (!isSameUser()) return false
      if (newest) mergeNewest(newest.categories)
      const sent = rows.value
      applySaved(sent, await brain.saveCategories({ categories: sent.map(toCategory) }))
      return true
    } catch (error) {
      const detail = localizedFailure(
        messageOf(error),
        messageOf(error),
        '[Brain] categories',
        errorNameOf(error),
      )
      saveError.value = detail
        ? t('emailbrain.categories.errorSaveWithDetail', { detail })
        : t('emailbrain.categories.errorSave')
      return false
    } finally {
      saveBusy.value = false
    }
  }

  // Edits. Each returns whether there was something to edit.

  const edit = (index: number, patch: Partial<InboxCategory>): boolean => {
    const row = rows.value[index]
    if (!isReady.value || !row) return false
    change(rows.value.with(index, { ...row, ...patch }))
    return true
  }

  /** Adds a category and returns its place, or -1. */
  const add = (category: Omit<InboxCategory, 'id'>): number => {
    if (!isReady.value || isFull.value) return -1
    change([...rows.value, ...toRows([{ ...category, id: '' }], false)])
    return rows.value.length - 1
  }

  const remove = (index: number): boolean => {
    if (!isReady.value || !rows.value[index]) return false
    change(rows.value.toSpliced(index, 1))
    return true
  }

  const move = (index: number, targetIndex: number): boolean => {
    const row = rows.value[index]
    const target = clamp(targetIndex, 0, rows.value.length - 1)
    if (!isReady.value || !row || target === index) return false
    change(rows.value.toSpliced(index, 1).toSpliced(target, 0, row))
    return true
  }

  const resetToDefault = (): void => {
    if (isReady.value) change(toRows(defaults, false))
  }

  /** Takes over a category that the assistant has rewritten. The server has stored it already, so this is no edit. */
  const applyFixedCategory = (rewritten: InboxCategory, sender: FixSender): FixOutcome => {
    if (!isReady.value) return 'not_ready'
    const index = findSender(rows.value, sender)
    const row = rows.value[index]
    if (!row) return 'not_found'
    const stored = { ...rewritten, id: rewritten.id || row.id }
    rows.value = rows.value.with(index, { ...row, ...stored })
    known.value = known.value.map(category => (category.id === sender.id ? stored : category))
    return 'applied'
  }

  return {
    rows,
    isDefault,
    loading,
    loadError,
    saveBusy,
    saveError,
    saved,
    isReady,
    isFull,
    /** Whether there is something to save. What was changed and changed back does not count. */
    isDirty: computed(
      () => edited.value && isReady.value && contentOf(rows.value) !== contentOf(known.value),
    ),
    load,
    /** Takes over what another device has changed. What the user has changed here stays. */
    refreshInBackground,
    save,
    edit,
    add,
    remove,
    move,
    resetToDefault,
    applyFixedCategory,
  }
}
