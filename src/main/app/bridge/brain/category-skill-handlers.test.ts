/*
 * Makes the server refuse the requests for categories and skills one after another, and checks
 * that the window gets a failed answer with a message. The requests stand in a table that pairs an
 * endpoint with the handler call that should reach it, so a call to the wrong endpoint would miss
 * the planned refusal.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { openBrain } from '#tests/support/open-brain.ts'
import { categorySkillHandlers } from './category-skill-handlers.ts'

const SKILLS = '/api/inbox-brain/email-skill'
const CATEGORIES = '/api/inbox-brain/persona/structured/classification-categories'

test('a refusal by the server never looks like an empty list or a success', async () => {
  const { backend, start } = await openBrain()
  const handlers = categorySkillHandlers({ emailBrain: start() })
  const { window } = createTestWindow()
  const skill = { slug: 'a', publisherDorovId: 'p' }
  // Serves both the request to fix a category and the one to add a category by prompt.
  const category = { itemId: 'site', prompt: 'x' }
  const schedule = { slug: 'a', scheduleConfig: {}, timeZoneCity: 'Asia/Tokyo' }
  // The order matters, since the rows at index 2 and 3 are looked up again at the end. `as const`
  // keeps the rows as pairs with exact endpoint names, which planning a fault needs.
  const requests = [
    [`GET ${CATEGORIES}`, () => handlers.getCategories()],
    [`PUT ${CATEGORIES}`, () => handlers.saveCategories(window, { categories: [] })],
    [`POST ${CATEGORIES}/suggest-via-prompt`, () => handlers.addCategoryViaPrompt(window, category)],
    ['POST /api/inbox-brain/persona/structured/row/fix', () => handlers.fixCategory(window, category)],
    [`GET ${SKILLS}`, () => handlers.getSkills()],
    [`GET ${SKILLS}/library`, () => handlers.getLibrarySkills()],
    [
      `POST ${SKILLS}/library/{publisherId}/{slug}/install`,
      () => handlers.installLibrarySkill(window, skill),
    ],
    ['POST /api/v1/skills/me/{slug}/uninstall', () => handlers.uninstallSkill(window, skill)],
    [
      `POST ${SKILLS}/{slug}/auto-execute`,
      () => handlers.setSkillAutoExecute(window, { slug: 'a', autoExecute: true }),
    ],
    [
      `POST ${SKILLS}/{slug}/trigger`,
      () => handlers.setSkillTrigger(window, { slug: 'a', triggerSummary: '' }),
    ],
    [`POST ${SKILLS}/{slug}/schedule`, () => handlers.setSkillSchedule(window, schedule)],
    [`DELETE ${SKILLS}/{slug}/schedule`, () => handlers.deleteSkillSchedule(window, skill)],
  ] as const
  for (const [endpoint, ask] of requests) {
    backend.faults.plan(endpoint, { answer: json({ detail: { code: 'busy', message: 'Later' } }, 429) })
    // The suggestion is the exception: its error has a message but neither code nor status, and
    // `toEqual` would report them if they appeared.
    const isSuggestion = endpoint.includes('suggest')
    const error = isSuggestion ? {} : { code: 'busy', status: 429 }
    // The endpoint is part of the compared object only so that a failing test shows which row it
    // was.
    expect({ endpoint, ...(await ask()) }).toEqual({
      endpoint,
      success: false,
      error: { message: expect.stringMatching(/429|Later/), ...error },
    })
  }
  // For the two requests that a model answers, a 501 means that the assistant is not ready, and
  // they get a code of their own for it.
  for (const ask of [handlers.addCategoryViaPrompt, handlers.fixCategory]) {
    const endpoint = ask === handlers.fixCategory ? requests[3][0] : requests[2][0]
    backend.faults.plan(endpoint, { answer: json({}, 501) })
    expect(await ask(window, category)).toMatchObject({ error: { code: 'email_brain_agent_not_ready' } })
  }
})
