// Manages the categories into which the assistant sorts, in the order of their priority. The server stores them as a
// section of the persona.

import { textOf } from '#shared/outside-values.ts'
import { filledText, recordOf, type WireRecord, wireList } from '#shared/read-fields.ts'
import type {
  AgentCommand,
  CategorySnapshot,
  InboxCategory,
  PersonaFixResult,
} from '#shared/types/email-brain.ts'
import { EmailBrainAgentNotReadyError, requireContent } from './api-errors.ts'
import type { BrainContext } from './context.ts'
import { fixPersonaItem } from './corrections.ts'

const CATEGORIES_SECTION = 'todo-classification'
const NO_CATEGORIES = 'classification-categories answered no categories'

export const categoryOperations = (context: BrainContext) => ({
  async getCategories(): Promise<CategorySnapshot> {
    const answer = requireContent(await context.requireUser().api.getCategories(), NO_CATEGORIES)
    return {
      categories: _normalizeCategories(answer.categories),
      isDefault: answer.is_default === true,
      defaultCategories: _normalizeCategories(answer.default_categories),
    }
  },

  /** Replaces the whole list. Returns it as stored, where new categories have their ids. */
  async saveCategories({
    categories,
  }: Readonly<{ categories: readonly InboxCategory[] }>): Promise<readonly InboxCategory[]> {
    const entries = categories.map(toWireCategory).filter(({ name }) => name !== '')
    const answer = requireContent(await context.requireUser().api.putCategories(entries), NO_CATEGORIES)
    return _normalizeCategories(answer.categories)
  },

  /** The server has stored the changed category already, so a list that is being edited has to include it. */
  async fixCategory({
    itemId,
    prompt,
  }: Readonly<{ itemId: string; prompt: string }>): Promise<Readonly<{ category: InboxCategory }>> {
    const fixed = await fixPersonaItem(context, { sectionId: CATEGORIES_SECTION, itemId, prompt })
    return { category: _categoryFromFixedRow(fixed) }
  },

  async addCategoryViaPrompt({
    prompt,
  }: Readonly<{ prompt: string }>): Promise<Readonly<{ command: AgentCommand }>> {
    const suggestion = await context.requireUser().api.suggestCategoryViaPrompt({ prompt })
    return { command: _addCategoryCommandFromSuggestion(suggestion) }
  },
})

const toWireCategory = ({ id, name, description, collapseView }: InboxCategory) => {
  const criteria = textOf(description).trim()
  return {
    ...(id && { id }),
    name: textOf(name).trim(),
    ...(criteria && { description: criteria }),
    collapse_view: collapseView === true,
  }
}

const _normalizeCategories = (list: unknown): readonly InboxCategory[] =>
  wireList(list).flatMap(entry => {
    const { id, name, description, collapse_view: collapseView } = recordOf(entry)
    if (!filledText(name)) return []
    return {
      id: textOf(id),
      name: textOf(name),
      description: textOf(description),
      collapseView: collapseView === true,
    }
  })

const _categoryFromFixedRow = ({ item, itemId }: PersonaFixResult): InboxCategory => {
  const name = filledText(item.value)
  if (!name) throw new Error('row/fix returned a category row with no name')
  return {
    id: filledText(item.id) ?? itemId,
    name,
    description: textOf(item.detail),
    collapseView: isCollapsed(item),
  }
}

/** Without a usable proposal the user fills in an empty category, as when there is no model to ask. */
const _addCategoryCommandFromSuggestion = ({ category }: WireRecord): AgentCommand => {
  const proposed = recordOf(category)
  const name = filledText(proposed.name)
  if (!name) throw new EmailBrainAgentNotReadyError()
  return {
    kind: 'add_category',
    name,
    description: textOf(proposed.description),
    collapseView: isCollapsed(proposed),
  }
}

const isCollapsed = (row: WireRecord): boolean => row.collapse_view === true || row.collapseView === true
