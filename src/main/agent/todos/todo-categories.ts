// The user's categories, by which a window groups the to-dos. No version of the to-dos tells of a change to them.

import { isDeepStrictEqual } from 'node:util'
import { todoLog as log, type TodoContext, type TodoUser } from './todo-context.ts'
import { normalizeTaxonomy } from './todo-records.ts'

const CATEGORIES = '/api/inbox-brain/persona/structured/classification-categories'

export const todoCategoryOperations = (context: TodoContext) => ({
  /** After the user has saved other categories. Never fails. */
  async refreshTaxonomy(): Promise<void> {
    const user = context.user()
    if (!user) return
    await fetchTaxonomy(context, user)
    if (user.over.aborted) return log.info('taxonomy refresh dropped, account rebound mid-fetch')
    if (await storeTaxonomy(context, user))
      log.info('taxonomy refreshed on_demand:1', { categories: user.taxonomy?.categories.length ?? 0 })
  },
})

/** Without a good answer, the last known categories stay. */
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

/** Puts changed categories to the cached to-dos. Without such to-dos there is nothing to do: the next ones bring them. */
export const storeTaxonomy = (context: TodoContext, user: TodoUser): Promise<boolean> =>
  context.changeTodos(user, cached => {
    const { taxonomy } = user
    // None at all: the server has not answered since the application started.
    if (!taxonomy || cached.fetchedAt === null) return undefined
    return isDeepStrictEqual(cached.taxonomy, taxonomy) ? undefined : { ...cached, taxonomy }
  })
