// Reads the user's categories, by which windows group the to-dos. The version of the to-dos does not change with them.

import { isDeepStrictEqual } from 'node:util'
import { todoLog as log, type TodoContext, type TodoUser } from './todo-context.ts'
import { normalizeTaxonomy } from './todo-records.ts'

const CATEGORIES = '/api/inbox-brain/persona/structured/classification-categories'

export const todoCategoryOperations = (context: TodoContext) => ({
  /** Called when the user has saved other categories. Never fails. */
  async refreshTaxonomy(): Promise<void> {
    const user = context.user()
    if (!user) return
    await fetchTaxonomy(context, user)
    if (user.over.aborted) return log.info('taxonomy refresh dropped, account rebound mid-fetch')
    if (await storeTaxonomy(context, user))
      log.info('taxonomy refreshed on_demand:1', { categories: user.taxonomy?.categories.length ?? 0 })
  },
})

/** If there is no valid answer, the last known categories are kept. */
export const fetchTaxonomy = async (
  { requests }: TodoContext,
  user: TodoUser,
  signal?: AbortSignal,
): Promise<void> => {
  const request = ++user.categoryRequests
  try {
    const taxonomy = normalizeTaxonomy(await requests.get(CATEGORIES, {}, { signal }))
    if (!taxonomy || request < user.categoriesFrom) return
    user.categoriesFrom = request
    user.taxonomy = taxonomy
  } catch (error) {
    if (!signal?.aborted && !user.over.aborted) log.warn('taxonomy fetch failed', { err: error })
  }
}

/**
 * Adds changed categories to the cached to-dos. Does nothing if there are none: the next to-dos will contain the
 * categories.
 */
export const storeTaxonomy = (context: TodoContext, user: TodoUser): Promise<boolean> =>
  context.changeTodos(user, cached => {
    const { taxonomy } = user
    // Null until the server has answered for the first time since the start.
    if (!taxonomy || cached.fetchedAt === null) return undefined
    return isDeepStrictEqual(cached.taxonomy, taxonomy) ? undefined : { ...cached, taxonomy }
  })
