/*
 * Drives the skill and mail rule endpoints over HTTP against a freshly started backend, so each
 * test begins with the sample skills. The tests follow a skill from upload to replacement, then
 * check how schedules and automatic use exclude each other. Own skills and mail rules share one
 * set of schedules, identified by slug alone, which is why the last tests look at both kinds.
 */
import { strToU8, zipSync } from 'fflate'
import { expect, test } from 'vitest'
import { startBackend } from '#tests/support/local-backend.ts'
import { projectFiles } from '../../agent/project-files.ts'
import { sessions } from '../../sessions.ts'

const MINE = '/api/v1/skills/me'
/**
 * The name in the header becomes the slug, so changing the body alone still addresses the same
 * skill.
 */
const TIDES = '---\nname: tides\ndescription: Looks up the tide\n---\nSay when the water is high.'

const openSkills = async () => {
  const { origins, store } = await startBackend({ messagesPerMailbox: 0 })
  const headers = { cookie: `session_id=${store.of(sessions).open()}` }
  const ask = async (method: string, path: string, body?: object): Promise<Record<string, unknown>> => {
    // A form goes to fetch as it is, because fetch must set the multipart boundary itself. Other
    // bodies are sent as JSON.
    const content = body instanceof FormData ? body : body && JSON.stringify(body)
    const answer = await fetch(origins.default + path, { method, headers, ...(content && { body: content }) })
    // A 204 has no body, and parsing it as JSON would throw.
    return answer.status === 204
      ? { status: 204 }
      : { status: answer.status, ...((await answer.json()) as object) }
  }
  const upload = (markdown: string) => {
    const form = new FormData()
    form.set('file', new File([markdown], 'SKILL.md', { type: 'text/markdown' }))
    return ask('POST', `${MINE}/probe-upload`, form)
  }
  return { store, ask, upload }
}

test('a skill can be uploaded once, and is replaced when a conversation installs it again', async () => {
  const { store, ask, upload } = await openSkills()
  expect(await upload(TIDES)).toMatchObject({ installed_skill: { slug: 'tides', enabled: true } })
  expect(await upload(TIDES)).toMatchObject({ status: 409, detail: expect.stringMatching(/^SKILL_EXISTS: /) })
  // The text has no header and therefore no name, so no slug can be read from it.
  expect(await upload('Say when the water is high.')).toMatchObject({
    status: 422,
    detail: expect.stringMatching(/^BAD_FRONT/),
  })

  // Only the instruction changes, from "high" to "low". The name stays, which makes this a
  // replacement, and the last check can tell the two versions apart.
  const archive = zipSync({ 'tides/SKILL.md': strToU8(TIDES.replace('high', 'low')) })
  const uploadId = await store.uploads.add(archive)
  const content = { id: 'x', filename: 'tides.skill', mimeType: 'application/zip', size: 1, uploadId }
  store.of(projectFiles).put('project', { path: 'tides.skill', content })
  // Starts with the letters of a zip signature but is no archive.
  store.of(projectFiles).put('project', { path: 'broken.skill', content: 'PK nothing' })
  const install = (path: string) =>
    ask('POST', `${MINE}/install-from-project`, { project_id: 'project', path })
  expect(await install('tides.skill')).toMatchObject({ slug: 'tides', outcome: 'updated', enabled: true })
  expect(await install('broken.skill')).toMatchObject({ status: 422 })
  expect(await ask('GET', `/api/v1/skills/${store.user.id}/tides`)).toMatchObject({
    body: expect.stringMatching(/is low/),
  })
})

test('a skill runs either on a schedule or by itself, and a paused one for mail can be resumed', async () => {
  const { ask } = await openSkills()
  const listed = async () => (await ask('GET', `${MINE}/list?source=made_by_me`)).skills
  // Fridays at 07:30, in the time zone of the given city.
  const config = { schedule_config: { type: 'cron', value: '30 7 * * 5' }, time_zone_city: 'Europe/Rome' }
  expect(await listed()).toMatchObject([{ schedule: { is_active: true } }, { schedule: null }])
  // The two calls swap the roles of the sample skills: the scheduled one becomes automatic and
  // loses its schedule, the other gains one.
  await ask('POST', `${MINE}/weekly-site-report/auto-execute`, { auto_execute: true })
  await ask('POST', `${MINE}/client-update/schedule`, config)
  expect(await listed()).toMatchObject([
    { auto_execute: true, schedule: null },
    { auto_execute: false, schedule: { time_zone: 'Europe/Rome' } },
  ])
  // A valid cron expression that fires every hour, which the endpoint refuses.
  const hourly = { ...config, schedule_config: { type: 'cron', value: '0 * * * *' } }
  expect(await ask('POST', `${MINE}/client-update/schedule`, hourly)).toMatchObject({ status: 422 })
  // This slug belongs to a mail rule and is absent from the list above, yet the same schedule
  // endpoint serves it.
  expect(await ask('POST', `${MINE}/meeting-notes/schedule/resume`)).toMatchObject({
    schedule: { is_active: true, paused_reason: null },
  })
})

test('a rule that is changed to run when mail arrives loses its schedule', async () => {
  const { ask } = await openSkills()
  const rules = '/api/inbox-brain/email-skill'
  const scheduled = async () => {
    const { skill } = await ask('GET', `${rules}/meeting-notes`)
    return (skill as Readonly<{ schedule: object | null }>).schedule !== null
  }
  // The slug makes each save change the existing rule instead of adding another.
  const save = (runMode: string) =>
    ask('POST', `${rules}/rules/commit`, {
      request_id: runMode,
      confirmed: true,
      title: 'Meeting notes',
      trigger_condition: 'meeting',
      action_body_md: '- sum it up',
      run_mode: runMode,
      slug: 'meeting-notes',
    })
  // Saving without automatic running must keep the schedule. This shows that the later loss comes
  // from the run mode and not from saving as such.
  await save('on_demand')
  expect(await scheduled()).toBe(true)
  await save('auto_execute')
  expect(await scheduled()).toBe(false)
})

test('a rule with the title of a skill gets a name and a schedule of its own', async () => {
  const { ask } = await openSkills()
  const rule = {
    request_id: 'r',
    confirmed: true,
    title: 'Weekly site report',
    trigger_condition: 'site',
    action_body_md: '- sum it up',
    run_mode: 'on_demand',
  }
  const rules = '/api/inbox-brain/email-skill'
  // The rule names no slug, and the one derived from its title is taken by an own skill, hence the
  // suffix.
  const committed = await ask('POST', `${rules}/rules/commit`, rule)
  expect(committed).toMatchObject({ rule: { slug: 'weekly-site-report-2' } })
  // Deleting a rule also deletes the schedule under its slug. With a shared slug, the skill would
  // lose its schedule here.
  await ask('DELETE', `${rules}/weekly-site-report-2`)
  expect((await ask('GET', `${MINE}/list?source=made_by_me`)).skills).toMatchObject([
    { slug: 'weekly-site-report', schedule: { is_active: true } },
    { slug: 'client-update' },
  ])
})
