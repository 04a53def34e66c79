/*
 * Runs the home page's skill and sorting operations against a local backend and compares the
 * results with what the server then holds or was sent. The backend also plays the failures: lost
 * answers, a gateway's HTML page, refusals and incomplete records. Writes are checked by reading
 * again through find or getSkillBody, and some requests are inspected in the backend's log. Each
 * test opens its own home, so planned answers and request counts start afresh.
 */
import { expect, test } from 'vitest'
import { projectFiles } from '#local-backend/agent/project-files.ts'
import { type Answer, json } from '#local-backend/answers.ts'
import { openAgentHome } from '#tests/support/open-agent-home.ts'
import { waitFor } from '#tests/support/wait-for.ts'

/**
 * These three name a method and a path, the form in which the backend plans faults and looks up
 * requests.
 */
const LIBRARY = 'GET /api/inbox-brain/email-skill/library'
const OWN = 'GET /api/v1/skills/me/list'
const SETTINGS = 'PUT /api/vu-zodar/settings'

/**
 * The backend has this skill from the start, so the schedule test need not upload one.
 */
const SLUG = 'weekly-site-report'
/**
 * The name in this header becomes the slug and the description becomes the subtitle, whatever the
 * file is called.
 */
const HEADER = '---\nname: to-do-list\ndescription: Lists what is to do\n---\n'

const openSkills = async () => {
  const { backend, start } = await openAgentHome()
  const home = start()
  return {
    backend,
    home,
    find: async (slug: string) => (await home.getSkills()).find(skill => skill.slug === slug),
  }
}

test('a skill is uploaded, read, edited, switched and deleted', async () => {
  const { backend, home, find } = await openSkills()
  // Umlauts and an emoji take several bytes in UTF-8, so a wrong encoding on upload or edit would
  // show when the text is read back.
  const content = `${HEADER}Grüße an alle 👋\n`
  const uploaded = await home.uploadSkillMarkdown({ fileName: '  ', content })
  expect(uploaded).toMatchObject({ slug: 'to-do-list', sub: 'Lists what is to do', preset: false })
  // The blank file name must have been replaced before sending, so the raw form data is searched.
  expect(backend.requests.to('POST /api/v1/skills/me/probe-upload')[0]?.body.toString()).toContain(
    'filename="SKILL.md"',
  )
  // Another file name does not help: the slug comes from the header, and that one is taken.
  await expect(home.uploadSkillMarkdown({ fileName: 'a.md', content })).rejects.toMatchObject({
    name: 'SkillsApiError',
    code: 'skill_exists',
    status: 409,
  })

  // With an owner, getSkillBody reads from the agent's skills. Without one it would ask the mail
  // server.
  const skill = { slug: 'to-do-list', ownerDorovId: uploaded?.ownerDorovId ?? null }
  const readBody = () => home.getSkillBody(skill.slug, skill.ownerDorovId)
  const edit = { ...skill, body: `${content}Ende ✓\n` }
  // A single added space makes the original differ from the stored text, because the comparison is
  // exact.
  await expect(home.editSkill({ ...edit, originalBody: `${content} ` })).rejects.toThrow('Reopen it')
  // A blank original is refused before anything is read.
  await expect(home.editSkill({ ...edit, originalBody: ' ' })).rejects.toThrow('Missing existing')
  // Neither refused edit may have written anything.
  expect(await readBody()).toBe(content)
  // A gateway answers instead of the server.
  const page = { status: 200, body: '<html></html>' }
  backend.faults.plan('POST /api/v1/skills/me/{slug}/edit', { answer: page })
  // The page comes with status 200, so only its missing JSON object shows that nothing was saved.
  await expect(home.editSkill({ ...edit, originalBody: content })).rejects.toThrow('no JSON')
  await home.editSkill({ ...edit, originalBody: content })
  // A user who got no answer saves again.
  await home.editSkill({ ...edit, originalBody: content })
  // The repeated save named an outdated original and still passed, because the stored text already
  // equalled the new body.
  expect(await readBody()).toBe(edit.body)

  await home.setSkillAutoExecute({ ...skill, autoExecute: true })
  expect(await find(skill.slug)).toMatchObject({ autoExecute: true, schedule: null })
  // The answer is lost, and the request is sent again.
  backend.faults.plan('DELETE /api/v1/skills/me/{slug}', { drop: 'after-effect' })
  await home.deleteSkill(skill)
  // getSkillBody does not throw for a deleted skill but returns an empty text.
  expect([await find(skill.slug), await readBody()]).toEqual([undefined, ''])
  await expect(home.deleteSkill(skill)).rejects.toMatchObject({ code: 'skill_not_found' })

  // Collects the header of reads and writes alike. One request without it would add undefined to
  // the set and fail the comparison.
  const headers = backend.requests.all
    .filter(({ path }) => path.includes('skill'))
    .map(request => request.headers['x-skills-surface'])
  expect(new Set(headers)).toEqual(new Set(['vedovud_desktop']))
})

test('a skill that the agent has created is installed, and its next version replaces it', async () => {
  const { backend, home } = await openSkills()
  const files = backend.store.of(projectFiles)
  const bundle = { projectId: 'p', path: 'skills/SKILL.md' }
  // Overwrites the same project file before each installation, as an agent does that writes a new
  // version.
  const install = async (text: string) => {
    files.put(bundle.projectId, { path: bundle.path, content: HEADER + text })
    return home.installSkillFromProject(bundle)
  }
  const installed = { slug: 'to-do-list', enabled: true, warning: null }
  // The header is the same both times, so the second text meets an existing slug and counts as an
  // update.
  expect(await install('One')).toEqual({ ...installed, outcome: 'created' })
  expect(await install('Two')).toEqual({ ...installed, outcome: 'updated' })
  await expect(home.installSkillFromProject({ ...bundle, path: 'gone' })).rejects.toMatchObject({
    status: 404,
  })
  const warning = 'Too many are switched on'
  backend.faults.plan('POST /api/v1/skills/me/install-from-project', {
    answer: json({ enabled: false, warning }),
  })
  // The planned answer has neither slug nor outcome, so these take their defaults, while the
  // switched-off state and the warning come through.
  expect(await install('Three')).toEqual({ slug: '', outcome: 'created', enabled: false, warning })
})

test('a schedule replaces unattended runs, keeps its mail delivery and continues after a pause', async () => {
  const { home, find } = await openSkills()
  // Switched on first, so that the later false can only come from the schedule.
  await home.setSkillAutoExecute({ slug: SLUG, autoExecute: true })
  const scheduleConfig = { type: 'cron', value: '0 9 * * 1' }
  const change = { slug: SLUG, scheduleConfig, timeZoneCity: 'Asia/Tokyo' }
  await home.setCustomSkillSchedule({
    ...change,
    emailDelivery: true,
    emailDeliveryAccounts: ['a@b.example'],
  })
  // Sends no delivery fields, and the server must keep those of the first call.
  const schedule = await home.setCustomSkillSchedule(change)
  expect(schedule).toMatchObject({
    isActive: true,
    scheduleConfig,
    emailDelivery: true,
    emailDeliveryAccounts: ['a@b.example'],
  })
  expect(await find(SLUG)).toMatchObject({ autoExecute: false, schedule })
  await expect(
    home.setCustomSkillSchedule({ ...change, scheduleConfig: { type: 'cron', value: 'x' } }),
  ).rejects.toMatchObject({ code: 'invalid_schedule_config' })
  await home.deleteSkillSchedule({ slug: SLUG })
  // Here a missing schedule is null, whereas the mail skills leave it undefined.
  expect((await find(SLUG))?.schedule).toBeNull()
  // This skill is one for mail, and its credits are used up.
  expect(await home.resumeCustomSkillSchedule({ slug: 'meeting-notes' })).toMatchObject({
    isActive: true,
    pausedReason: null,
  })
})

test('the home page offers the complete presets of the library in its order, and none if it cannot be read', async () => {
  const { backend, home } = await openSkills()
  const sample = await home.getLibrarySkills()
  // The orders of the first two are already exchanged: the server sent 2 for meeting-prep and 1
  // for find-it-for-me.
  expect(sample.map(({ slug, order }) => [slug, order])).toEqual([
    ['meeting-prep', 1],
    ['find-it-for-me', 2],
    ['travel-plan', 3],
  ])
  const [first] = sample
  expect(first).toMatchObject({ labelI18n: { 'de-DE': 'Termin vorbereiten' }, autoExecute: null })
  expect(await home.getSkillBody('meeting-prep', first?.ownerDorovId)).toContain('name: meeting-prep')

  // Builds a complete card unless told otherwise. A null home stands for a skill that is not
  // offered on the home page, and the spaces around the prompt must be trimmed.
  const card = (slug: string, home: object | null, display_name: string | null = slug) => ({
    slug,
    display_name,
    home: home && { starter_prompt: ' Do it ', ...home },
  })
  // Three cards remain. The order 0 comes first and is not exchanged, since meeting-prep is
  // absent; b and c share the order 1 and are sorted by label. The others lack a home, a prompt or
  // a display name.
  const skills = [
    card('c', { order: 1 }),
    card('b', { order: 1 }),
    card('find-it-for-me', { order: 0 }),
    card('a', null),
    card('d', { starter_prompt: ' ' }),
    card('e', {}, null),
  ]
  // Used up in this sequence by the three reads below: a good list, a value that is no list, and a
  // server error.
  const answers: readonly Answer[] = [json({ skills }), json({ skills: 'none' }), json({}, 500)]
  for (const answer of answers) backend.faults.plan(LIBRARY, { answer })
  const read = async () => (await home.getLibrarySkills()).map(({ slug, prompt }) => `${slug}: ${prompt}`)
  expect(await read()).toEqual(['find-it-for-me: Do it', 'b: Do it', 'c: Do it'])
  expect([await read(), await read()]).toEqual([[], []])
})

test('cards of own skills may lack most fields, and a refused list is not an empty one', async () => {
  const { backend, home } = await openSkills()
  // Skill a has no installed version and so is off. For b the text 'yes' is no boolean, so its
  // installed version decides. For c the explicit false outweighs the installed version, and
  // display_name outweighs label.
  const skills = [
    null,
    { display_name: 'Without a slug' },
    { slug: 'a', installed_commit_sha: null, surface: 'email' },
    { slug: 'b', label: 'B', installed_commit_sha: 'f00', enabled: 'yes', schedule: {} },
    { slug: 'c', display_name: 'C', label: 'B', installed_commit_sha: 'f00', enabled: false },
  ]
  backend.faults.plan(OWN, { answer: json({ skills }) })
  const read = (await home.getSkills()).map(({ slug, label, enabled, emailSurface, schedule }) => [
    slug,
    label,
    enabled,
    emailSurface,
    schedule?.isActive,
  ])
  expect(read).toEqual([
    ['a', 'a', false, true, undefined],
    ['b', 'B', true, false, true],
    ['c', 'C', false, false, undefined],
  ])
  // An empty result would look as if the user had no skills, so both failures must reject.
  backend.faults.plan(OWN, { answer: json({}, 503) })
  await expect(home.getSkills()).rejects.toMatchObject({ status: 503 })
  const page = { status: 200, headers: { 'content-type': 'text/html' }, body: '<html></html>' }
  backend.faults.plan(OWN, { answer: page })
  await expect(home.getSkills()).rejects.toThrow('JSON')
})

test('only the named settings for sorting are changed, and a refusal is not a result', async () => {
  const { backend, home } = await openSkills()
  await home.updateSortSettings({ triageDisabledAccounts: ['gmail-a'] })
  // The accounts set by the previous call must be in the answer although this call does not name
  // them.
  expect(await home.updateSortSettings({ autoSortEnabled: false })).toEqual({
    autoSortEnabled: false,
    triageDisabledAccounts: ['gmail-a'],
  })
  // A reader during a change, such as a dialog that opens again, gets the result of the change.
  const held = Promise.withResolvers<void>()
  backend.faults.plan(SETTINGS, { heldUntil: held.promise })
  const change = home.updateSortSettings({ autoSortEnabled: true })
  // Starts while the change is still held back, so it could see the old value if it did not wait
  // for the change.
  const readMeanwhile = home.getSortSettings()
  // Two changes were sent above, so the third request is the held one. Releasing it earlier would
  // not prove that the reader waits.
  await waitFor('the change', () => backend.requests.to(SETTINGS).length === 3)
  held.resolve()
  expect([await readMeanwhile, await change]).toEqual(
    Array(2).fill({ autoSortEnabled: true, triageDisabledAccounts: ['gmail-a'] }),
  )

  const settings = { triage_disabled_accounts: [3, '', 'a'] }
  // The second answer is refused for its status although it carries settings. The third has an
  // accepted status but no settings.
  const cases: [object, object | string][] = [
    [{ settings }, { autoSortEnabled: true, triageDisabledAccounts: ['a'] }],
    [{ status: 4, settings }, 'vu-zodar settings envelope status:4 message:none'],
    [{ status: 0 }, 'vu-zodar settings response missing settings doc'],
  ]
  for (const [answer, expected] of cases) {
    backend.faults.plan(SETTINGS, { answer: json(answer) })
    // Turning an error into its message lets one table hold both results and refusals.
    expect(await home.updateSortSettings({}).catch(error => error.message)).toEqual(expected)
  }
})
