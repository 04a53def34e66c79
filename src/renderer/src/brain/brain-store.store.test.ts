/*
 * Runs the store against the main process's own handlers and a scripted backend, so that one call
 * passes through the store, the bridge, the handlers and the server's answer. Events go the other
 * way: the brain emits them, `openStore` pushes them over the bridge, and an attached store
 * reacts. The tests mostly steer timing: they hold an answer back, change something newer, release
 * the answer and check that the newer state stays. Where only the form of an answer matters, they
 * intercept the bridge operation instead.
 */
import { expect, test } from 'vitest'
import { reactive } from 'vue'
import { json } from '#local-backend/answers.ts'
import { categorySkillHandlers } from '#main/app/bridge/brain/category-skill-handlers.ts'
import { personaHandlers } from '#main/app/bridge/brain/persona-handlers.ts'
import type { PersonaEnvelope } from '#shared/types/email-brain.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { openBrain } from '#tests/support/open-brain.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { useEmailBrainStore } from './brain-store.ts'

const PERSONA = '/api/inbox-brain/persona'
const RULES = 'how-you-write'

/**
 * Builds a new backend, brain and store for one test. The rebuild is polled every millisecond, so
 * that a test can wait for its end.
 */
const openStore = async () => {
  const { backend, start } = await openBrain({ rebuildPollMs: 1 })
  const emailBrain = start()
  const brainHandlers = { ...personaHandlers({ emailBrain }), ...categorySkillHandlers({ emailBrain }) }
  const main = openStores({ ...(await openQuietMailbox(0)), brainHandlers })
  // The handlers only answer calls. Without these three subscriptions an attached store would hear
  // nothing, and a finished refresh would never reach `persona`, which `loadCached` alone writes.
  emailBrain.events.on('updated', () => main.brain.push('onUpdated', undefined))
  emailBrain.events.on('refreshState', state => main.brain.push('onRefreshState', state))
  emailBrain.events.on('rebuildState', state => main.brain.push('onRebuildState', state))
  const store = useEmailBrainStore()
  return {
    main,
    backend,
    store,
    /** Lists the writing rules that show, such as "tone: Short paragraphs". */
    listRules() {
      // Gives an empty list while no profile is loaded, so that a poll can wait for the rules
      // instead of failing on null.
      const section = store.liveProfile?.sections.find(({ id }) => id === RULES)
      return section?.kind === 'rows' ? section.rows.map(({ id, value }) => `${id}: ${value}`) : []
    },
  }
}

const persona = (fields: Partial<PersonaEnvelope>): PersonaEnvelope => ({
  status: 'ready',
  bodyMd: '',
  updatedAt: null,
  error: null,
  profile: null,
  recentActivity: null,
  draftEditLearn: null,
  ...fields,
})

test('a corrected and a forgotten item do not revert when an older answer of the server arrives later', async () => {
  const { backend, store, listRules } = await openStore()
  // `refresh` does not write the persona itself. The new one arrives by the `updated` event, on
  // which the attached store calls `loadCached`.
  store.attach()
  await store.loadCached()
  // An empty cache is an answer too: `cacheLoaded` tells "nothing learned yet" from "not asked
  // yet".
  expect([store.cacheLoaded, store.persona]).toEqual([true, null])
  await store.refresh()
  await expect.poll(listRules).toHaveLength(2)

  const held = Promise.withResolvers<void>()
  // Keeps the refresh under way during both corrections. Its answer then counts as older than they
  // are, although it arrives last.
  backend.faults.plan(`GET ${PERSONA}`, { heldUntil: held.promise })
  await store.refresh()
  await expect.poll(() => store.refreshing).toBe(true)
  await store.fixItem({ sectionId: RULES, itemId: 'tone', prompt: 'Formal' })
  await store.forgetItem({ sectionId: RULES, itemId: 'dates' })
  const corrected = ['tone: Scripted sample, no model: Formal']
  await expect.poll(listRules).toEqual(corrected)
  held.resolve()
  await expect.poll(() => store.refreshing).toBe(false)
  // Reads the main process's copy once more, so that an old persona kept there would show even if
  // no event had announced it.
  await store.loadCached()
  expect(listRules()).toEqual(corrected)

  // The rule already has this text, so the server refuses the same correction with 422. The two
  // planned failures after it check that a 501 becomes the "not ready" error and that a 500
  // rejects. None of the three may touch the list.
  const fix = { sectionId: RULES, itemId: 'tone', prompt: 'Formal' }
  await expect(store.fixItem(fix)).rejects.toMatchObject({ code: 'fix_no_change', status: 422 })
  backend.faults.plan(`POST ${PERSONA}/structured/row/fix`, { answer: json({}, 501) })
  await expect(store.fixItem(fix)).rejects.toMatchObject({ name: 'EmailBrainAgentNotReadyError' })
  backend.faults.plan(`POST ${PERSONA}/structured/row/forget`, { answer: json({ detail: 'Not now' }, 500) })
  await expect(store.forgetItem(fix)).rejects.toThrow()
  expect(listRules()).toEqual(corrected)
})

test('the sections come from the server or from its Markdown, without those that only the assistant uses', async () => {
  const { main, store } = await openStore()
  const meta = { ownerName: 'Ada', emailsAnalyzed: 1, factsLearned: 2 }
  const titled = (...titles: readonly string[]) => titles.map(title => ({ id: title, title, rows: [] }))
  // Passes a persona through `loadCached` as if the main process had kept it, and returns the
  // visible titles with the flag that tells where they came from.
  const show = async (shown: PersonaEnvelope | null) => {
    const cached = { persona: shown, fetchedAt: 1, rebuild: null }
    main.brain.intercept('getCached', () => ({ success: true, data: cached }))
    await store.loadCached()
    return [store.liveProfile?.sections.map(({ title }) => title), store.liveProfileIsStructured]
  }
  const bodyMd = '## Stale signals\n- a\n## Identity\n- b'
  const emptyProfile = { meta, sections: [] }
  // The server's profile has no sections, so the Markdown is parsed. It gives two, and "Stale
  // signals" is hidden, which leaves "Identity" and false for the flag.
  expect(await show(persona({ profile: emptyProfile, bodyMd }))).toEqual([['Identity'], false])
  // A heading without items gives no section, so the result falls back to the server's profile.
  // That is empty but not null, hence an empty list and true.
  expect(await show(persona({ profile: emptyProfile, bodyMd: '## Identity' }))).toEqual([[], true])
  expect(await show(persona({ bodyMd: ' ' }))).toEqual([undefined, false])
  expect(await show(null)).toEqual([undefined, false])

  const shown = ['Favored senders (top)', 'People']
  // Titles are trimmed and put in lower case before the comparison. The first two match by their
  // beginning, but "favored senders" must match whole, which is why "Favored senders (top)" still
  // shows.
  const hidden = [' Stale signals', 'INBOX PRIORITISATION', 'favored senders']
  // The last two entries are malformed. They are dropped one by one and do not spoil the valid
  // sections beside them.
  const sections = [...titled(...hidden, ...shown), 'no record', { title: 'Without an id' }]
  expect(await show(persona({ profile: { meta, sections }, bodyMd }))).toEqual([shown, true])
})

test('an answer for the previous user is never shown to the next one', async () => {
  const { main, store } = await openStore()
  // Pairs each bridge operation with the store call that uses it. `getCategories` occurs twice
  // because its two callers are guarded differently: `load` compares the user, `refresh` compares
  // the epoch, which a sign-out raises.
  const calls = [
    ['getCached', store.loadCached],
    ['getCategories', store.getCategories],
    ['getSkills', store.getSkills],
    ['getCategories', store.refreshCategoriesCache],
    ['saveCategories', () => store.saveCategories({ categories: [] })],
  ] as const
  for (const [operation, ask] of calls) {
    store.attach()
    const held = main.brain.holdNext(operation)
    const late = ask()
    // The answer must exist before the sign-out, otherwise it would not be one for the previous
    // user.
    await held.answered
    main.signOut()
    held.release()
    // The caller still gets its answer without an error; only the store's copies stay empty.
    await late
    expect([store.cacheLoaded, store.categoriesCache, store.skillsCache], operation).toEqual([
      false,
      null,
      null,
    ])
  }
  // The last sign-out came after the last `attach`, so this event must no longer reach the state.
  main.brain.push('onRefreshState', { refreshing: true, source: 'open', error: null })
  expect(store.refreshing).toBe(false)
})

test('a rebuild is followed to its end, even if no screen is open then', async () => {
  const { main, store } = await openStore()
  const detach = store.attach()
  // Takes the cached answer before `rebuild` starts and delivers it afterwards. `rebuild` fences
  // off earlier requests, so `loadCached` may write the persona but not the rebuild state.
  const early = main.brain.holdNext('getCached')
  const loading = store.loadCached()
  await early.answered
  const rebuilding = store.rebuild()
  early.release()
  await loading
  // The answer is from before the rebuild.
  expect([store.rebuilding, store.rebuildPhase]).toEqual([true, 'rebuilding'])
  detach()
  await rebuilding

  // Nobody listens after `detach`, so this pushed failure is not applied and the rebuild still
  // shows as running.
  main.brain.push('onRebuildState', { rebuilding: false, phase: 'failed', percent: null, error: null })
  expect(store.rebuilding).toBe(true)
  // Without events, `loadCached` has to find the end: while `rebuilding` is true, it copies the
  // state that the main process remembers.
  await expect
    .poll(async () => {
      await store.loadCached()
      return [store.rebuilding, store.rebuildPhase, store.rebuildPercent]
    })
    .toEqual([false, 'ready', 100])

  // The page has seen the start fail, and is right whatever the main process remembers.
  store.rebuildPhase = 'failed'
  // `rebuilding` is false by now, so `loadCached` leaves the phase alone, although the main
  // process still remembers "ready".
  await store.loadCached()
  expect(store.rebuildPhase).toBe('failed')
})

test('an answer from before a change never reverts the lists that screens edit', async () => {
  const { main, store } = await openStore()
  // The refresh notes the epoch when it starts. The save below raises it, so the late answer is
  // discarded and the refresh returns null.
  const held = main.brain.holdNext('getCategories')
  const refreshing = store.refreshCategoriesCache()
  await held.answered
  const mine = { id: 'mine', name: 'Mine', description: '', collapseView: false }
  await store.saveCategories({ categories: [mine] })
  held.release()
  expect(await refreshing).toBeNull()
  // No snapshot was cached before the save, so the saved list has to serve as the default list
  // too.
  expect(store.categoriesCache).toEqual({ categories: [mine], isDefault: false, defaultCategories: [mine] })

  const { defaultCategories } = await store.getCategories()
  await store.fixCategory({ itemId: 'mine', prompt: 'Only bills' })
  expect(store.categoriesCache).toMatchObject({
    categories: [{ id: 'mine', name: 'Mine', description: expect.stringContaining('Only bills') }],
    defaultCategories,
  })
  // The held refresh and the load above make two. The correction changed the cached copy in place
  // and asked for no new list.
  expect(main.brain.callsOf('getCategories')).toHaveLength(2)
  // The home shows the categories too, after the save and after the correction.
  expect(main.agent.callsOf('homeRefreshTaxonomy')).toHaveLength(2)
  // This section holds the categories, so forgetting an item drops the cached list and tells the
  // home, unlike the writing rules.
  await store.forgetItem({ sectionId: 'todo-classification', itemId: 'mine' })
  expect(store.categoriesCache).toBeNull()
  expect(main.agent.callsOf('homeRefreshTaxonomy')).toHaveLength(3)

  const [first, ...others] = await store.getSkills()
  const slug = first?.slug ?? ''
  const schedule = {
    actionId: 'a',
    isActive: true,
    pausedReason: null,
    nextRunAt: null,
    scheduleConfig: { hour: 9 },
    timeZone: 'UTC',
    timeZoneCity: '',
    emailDelivery: false,
    emailDeliveryAccounts: null,
  }
  // Reactive, as in a screen that goes on editing it.
  const patch = reactive({ autoExecute: !first?.autoExecute, schedule: { ...schedule } })
  store.updateCachedSkill(slug, patch)
  // The patch shares its schedule object with the screen. The cache must have copied the nested
  // object as well, or this change would show up in it.
  patch.schedule.isActive = false
  expect(store.skillsCache).toEqual([{ ...first, autoExecute: !first?.autoExecute, schedule }, ...others])
  const epoch = store.skillsCacheEpoch
  // An unknown slug causes no write, so the epoch stays and a refresh under way is not discarded
  // for nothing.
  store.removeCachedSkill('unknown')
  expect(store.skillsCacheEpoch).toBe(epoch)
  store.removeCachedSkill(slug)
  expect(store.skillsCache).toEqual(others)
})

test('each kind of call fails with its own error', async () => {
  const { main, store } = await openStore()
  const code = 'email_brain_agent_not_ready'
  const item = { sectionId: 'a', itemId: 'b' }
  const skill = { slug: 'a', autoExecute: true }
  // Each row gives the operation, the call, the bridge's answer and the expected error as text.
  // For `forgetItem` even a success fails, because it carries no data.
  const cases = [
    ['forgetItem', () => store.forgetItem(item), { success: true }, 'Error: Doduz Adevu request failed'],
    [
      'fixItem',
      () => store.fixItem({ ...item, prompt: 'c' }),
      { success: false, error: {} },
      'EmailBrainFixError: Doduz Adevu fix failed',
    ],
    [
      'addCategoryViaPrompt',
      () => store.addCategoryViaPrompt({ prompt: 'a' }),
      { success: false, error: { code } },
      'EmailBrainAgentNotReadyError: Category add-via-prompt failed',
    ],
    [
      'setSkillAutoExecute',
      () => store.setSkillAutoExecute(skill),
      { success: false, error: {} },
      'EmailBrainSkillsError: unknown',
    ],
  ] as const
  for (const [operation, ask, answer, message] of cases) {
    main.brain.intercept(operation, () => answer)
    // `String` turns an error into "name: message", so one comparison checks both its class and
    // its text.
    await expect(ask().catch(String), operation).resolves.toBe(message)
  }
  // Here null is a valid result and is returned, whereas missing data counts as a failure above.
  main.brain.intercept('setSkillSchedule', () => ({ success: true, data: null }))
  expect(await store.setSkillSchedule({ slug: 'a', scheduleConfig: {}, timeZoneCity: '' })).toBeNull()
})
