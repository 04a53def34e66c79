/*
 * Runs the older host editor and the invitation inbox against a local backend whose answers can be
 * refused or lost on purpose. Each test opens its own world with the newer co-host access switched
 * off, plans a fault, performs an action and compares what the user sees with what the backend
 * stores. The order of steps matters, because a planned fault hits the next matching request.
 * Several tests therefore wait for the first refresh, or for a certain request, before they plan
 * one or close the pages.
 */
import { expect, test } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import { json } from '#local-backend/answers.ts'
import { cohostAccess } from '#local-backend/calendar/scheduling/cohost-access.ts'
import type { Endpoint } from '#local-backend/router.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { isolate } from '#renderer/core/i18n/isolate.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { SchedulingEventType } from '#shared/types/scheduling.ts'
import { openBookingLinks } from '#tests/support/store/open-booking-links.ts'
import { useInvites } from '../cohosting/use-invites.ts'
import { useHostsEditor } from './use-hosts-editor.ts'

const API = '/api/ai-calendar/scheduling'
const INVITE: Endpoint = `POST ${API}/event-types/{id}/host-invites`
const CHANGE_LINK: Endpoint = `PUT ${API}/event-types/{id}`
const READ_LINK: Endpoint = `GET ${API}/event-types/{id}`
const ANSWER: Endpoint = `POST ${API}/host-invites/{id}/respond`
const ERRORS = 'calendar.scheduling.hostErrors'

const openOlderFlow = async () => {
  const world = await openBookingLinks()
  world.backend.store.of(cohostAccess).isEnabled = false
  return {
    ...world,
    // The tests count on a refusal being used up by one request, so that the next attempt at the
    // same endpoint succeeds.
    refuse: (endpoint: Endpoint, code = 'scheduling_conflict') =>
      world.backend.faults.plan(endpoint, { answer: json({ status: 1, error_code: code }, 409) }),
  }
}

test('a link that was paused for a new host is published again if the network failed before the invitation', async () => {
  const { createLink, setUp, refuse, backend, api, tellNetworkState } = await openOlderFlow()
  const { id } = await createLink({ assignmentMode: 'collective' })
  const link = shallowRef(await api.getSchedulingEventType(id))
  const onUpdated = (updated: SchedulingEventType) => {
    link.value = updated
  }
  const editor = setUp(() =>
    useHostsEditor({ eventType: () => link.value, disabled: () => false, onUpdated, onBusy() {} }),
  )
  await expect.poll(() => editor.refreshing).toBe(false)
  const inviteInVain = async (): Promise<void> => {
    editor.email = 'ada@guest.example'
    // The count is taken first because this helper runs twice, and changes from the earlier run
    // must not satisfy the wait.
    const changeCount = backend.requests.to(CHANGE_LINK).length
    const inviting = editor.inviteHost(true)
    // Inviting reads the link before pausing it. A read refusal planned before this point would
    // hit that first read and end the attempt without a pause; now it hits the read that follows
    // the failed invitation.
    await backend.requests.waitFor(CHANGE_LINK, changeCount + 1)
    refuse(INVITE)
    refuse(READ_LINK)
    await inviting
  }
  const readStatusAfterOutage = async (): Promise<string> => {
    for (const state of ['offline', 'online'] as const) {
      tellNetworkState(state)
      // Each state gets its own tick, so that Vue watchers can run for offline before online
      // replaces it.
      await nextTick()
    }
    await expect.poll(() => editor.mutating).toBe(false)
    return (await api.getSchedulingEventType(id)).status
  }

  await inviteInVain()
  expect((await api.getSchedulingEventType(id)).status).toBe('inactive')
  // The first recovery finds the link paused in vain, but publishing it is refused, so the
  // invitation stays unsettled. The second recovery tries again and succeeds, hence inactive and
  // then active.
  refuse(CHANGE_LINK)
  expect(await readStatusAfterOutage()).toBe('inactive')
  expect(await readStatusAfterOutage()).toBe('active')
  // The address is still there because the invitation never arrived, and the recovery has cleared
  // the error of the failed attempt.
  expect([editor.current?.status, editor.actionError, editor.email]).toEqual([
    'active',
    '',
    'ada@guest.example',
  ])

  // Whatever the user decides about the link later is kept.
  await inviteInVain()
  for (const status of ['active', 'inactive'] as const) {
    link.value = await api.updateSchedulingEventType(id, { status })
    // The editor must see active before inactive, since seeing active is what makes it forget the
    // failed invitation. Without a tick in between, its watcher would run once, with inactive
    // only, and the next recovery would publish the link.
    await nextTick()
  }
  expect(await readStatusAfterOutage()).toBe('inactive')
})

test('a published link is paused before a host is invited to it', async () => {
  const { createLink, setUp, refuse, backend, usageEvents } = await openOlderFlow()
  const link = await createLink({ assignmentMode: 'collective' })
  const updates: string[] = []
  const busy: boolean[] = []
  const editor = setUp(() =>
    useHostsEditor({
      eventType: () => link,
      // The getter returns the same link throughout, so the editor's later state comes solely from
      // the answers it adopts.
      disabled: () => false,
      onUpdated: ({ status, hosts = [] }) => void updates.push(`${status} ${hosts.length}`),
      onBusy: isBusy => void busy.push(isBusy),
    }),
  )
  await expect.poll(() => updates).toEqual(['active 1'])

  editor.email = 'ada@'
  // The caller judges whether the address is valid. With false the editor reports the error and
  // sends nothing.
  await editor.inviteHost(false)
  expect(editor.actionError).toBe('calendar.scheduling.hosts.invalidEmail')
  editor.email = ' ada@guest.example '
  refuse(CHANGE_LINK)
  await editor.inviteHost(true)
  // The field keeps the spaces as typed, because only an invitation that arrived clears it. The
  // refused pause ends the attempt before any invitation is sent.
  expect([editor.actionError, editor.email]).toEqual([`${ERRORS}.scheduling_conflict`, ' ada@guest.example '])
  expect(backend.requests.to(INVITE)).toHaveLength(0)

  // The refused attempt had also read the link and so added an update of its own.
  updates.length = 0
  await editor.inviteHost(true)
  // The three updates are the read before the change, the pause, and the read after the
  // invitation, which lists the second host.
  expect(updates).toEqual(['active 1', 'inactive 1', 'inactive 2'])
  expect([editor.email, editor.inviteResult?.status, editor.isInvitationPending]).toEqual([
    '',
    'pending',
    true,
  ])

  const ada = editor.current?.hosts?.[1]
  if (!ada) throw new Error('Ada is no host')
  await editor.updateHostRole(ada, 'optional')
  expect(editor.current?.hosts?.[1]?.role).toBe('optional')
  // Nothing happens here, as pendingRemoval does not name this host yet. Setting it below stands
  // for the user's confirmation.
  await editor.removeHost(ada)
  expect(editor.current?.hosts).toHaveLength(2)
  editor.pendingRemoval = ada.dorov_id
  await editor.removeHost(ada)
  expect([editor.current?.hosts?.length, editor.actionError, editor.mutating]).toEqual([1, '', false])
  expect(busy.at(-1)).toBe(false)
  // Neither the refused attempt nor the unconfirmed removal leaves an event.
  expect(usageEvents.map(([name]) => name)).toEqual([
    'calendar_cohost_invite_sent',
    'calendar_cohost_role_updated',
    'calendar_cohost_removed',
  ])
})

test('a host counts as removed even if the answer was lost', async () => {
  const { createLink, setUp, backend } = await openOlderFlow()
  const link = await createLink({ assignmentMode: 'collective' })
  const editor = setUp(() =>
    useHostsEditor({ eventType: () => link, disabled: () => false, onUpdated() {}, onBusy() {} }),
  )
  await expect.poll(() => editor.refreshing).toBe(false)
  editor.email = 'ada@guest.example'
  await editor.inviteHost(true)
  const ada = editor.current?.hosts?.[1]
  if (!ada) throw new Error('Ada is no host')
  editor.pendingRemoval = ada.dorov_id
  const removal: Endpoint = `DELETE ${API}/event-types/{id}/hosts/{host}`
  // The backend removes the host but its answer is lost. The editor asks once, so the second
  // request counted below is a repeat from beneath it. If that one finds no host, the editor reads
  // the link and accepts the host's absence as success.
  backend.faults.plan(removal, { drop: 'after-effect' })
  await editor.removeHost(ada)
  expect(backend.requests.to(removal)).toHaveLength(2)
  expect([editor.current?.hosts?.length, editor.actionError, editor.pendingRemoval]).toEqual([1, '', null])
})

test('a host whose invitation arrived although its answer was lost is listed without a failure', async () => {
  const { createLink, setUp, backend } = await openOlderFlow()
  // An inactive link needs no pause, so the lost answer is the only disturbance.
  const link = await createLink({ assignmentMode: 'collective', status: 'inactive' })
  const editor = setUp(() =>
    useHostsEditor({ eventType: () => link, disabled: () => false, onUpdated() {}, onBusy() {} }),
  )
  await expect.poll(() => editor.refreshing).toBe(false)
  editor.email = 'ada@guest.example'
  backend.faults.plan(INVITE, { drop: 'after-effect' })
  await editor.inviteHost(true)
  // After the failure the editor reads the link and finds a pending host that was not there
  // before. It takes this as proof that the invitation arrived, and clears the address and the
  // error.
  expect([editor.actionError, editor.email, editor.current?.hosts?.[1]?.status]).toEqual(['', '', 'pending'])
})

test('a published link can still be booked if inviting a host failed', async () => {
  const { createLink, setUp, refuse, api } = await openOlderFlow()
  const link = await createLink({ assignmentMode: 'collective' })
  const editor = setUp(() =>
    useHostsEditor({ eventType: () => link, disabled: () => false, onUpdated() {}, onBusy() {} }),
  )
  await expect.poll(() => editor.refreshing).toBe(false)
  editor.email = 'typo@guest.example'
  refuse(INVITE, 'scheduling_invite_ineligible')
  await editor.inviteHost(true)
  expect([editor.actionError, editor.current?.status]).toEqual([
    `${ERRORS}.scheduling_invite_ineligible`,
    'active',
  ])
  // Asking the backend directly shows that the link was really published again, not just in the
  // editor's copy.
  expect((await api.getSchedulingEventType(link.id)).status).toBe('active')
})

// Closing must not cut the sequence short: once the pause is requested, the invitation still
// follows, and a refusal still leads to publishing again.
test.for([
  ['paused for a new host', 'inactive', ''],
  ['live again when the host is refused', 'active', 'scheduling_invite_ineligible'],
] as const)('a link is %s, even if the editor closes meanwhile', async ([, status, refusal]) => {
  const { createLink, setUp, refuse, api, backend } = await openOlderFlow()
  const { id } = await createLink({ assignmentMode: 'collective' })
  const link = await api.getSchedulingEventType(id)
  const pages = setUp(effectScope)
  const host = { eventType: () => link, disabled: () => false, onUpdated() {}, onBusy() {} }
  const editor = pages.run(() => useHostsEditor(host))
  await expect.poll(() => editor?.refreshing).toBe(false)
  if (editor) editor.email = 'ada@guest.example'
  if (refusal) refuse(INVITE, refusal)
  const inviting = editor?.inviteHost(true)
  // Waiting for the pause request puts the closing between the pause and the invitation.
  await backend.requests.waitFor(CHANGE_LINK)
  pages.stop()
  await inviting
  expect(backend.requests.to(INVITE)).toHaveLength(1)
  expect((await api.getSchedulingEventType(id)).status).toBe(status)
  const told = useAppToast().toasts.value.map(({ text }) => text)
  // With the editor gone, a refusal can be seen only as a toast. Success stays silent.
  expect(told).toEqual(refusal ? [i18n.global.t(`${ERRORS}.${refusal}`)] : [])
})

test('an invitation can be answered once, and an expired one says so beside its row', async () => {
  const { scheduling, setUp } = await openOlderFlow()
  const owner = { name: 'Priya', address: 'priya@guest.example' }
  for (const name of ['Tea', 'Talk']) scheduling.inviteUser({ owner, name })
  const inbox = setUp(() => useInvites({ disabled: () => false, onBusy: () => {} }))
  await expect.poll(() => inbox.invites.map(({ status }) => status)).toEqual(['pending', 'pending'])
  const [tea, talk] = inbox.invites
  if (!tea || !talk) throw new Error('An invitation is missing')
  await inbox.respond(tea, 'revoked')
  // Acceptance still goes through, so the attempt with revoked must not use up the invitation.
  await inbox.respond(tea, 'accepted')
  expect(inbox.invites.map(({ status }) => status)).toEqual(['accepted', 'pending'])

  // The invitation expires on the backend while the inbox still lists it as pending, so the
  // refusal comes as an answer to the user's click.
  scheduling.takeOwnStep('talk', 'expire')
  await inbox.respond(talk, 'accepted')
  expect([...inbox.rowErrors.values()]).toEqual([`${ERRORS}.scheduling_invite_not_pending`])
  expect([inbox.loading, inbox.respondingId]).toEqual([false, null])
})

test('accepting an invitation again after the answer was lost shows no failure', async () => {
  const { scheduling, setUp, backend } = await openOlderFlow()
  scheduling.inviteUser({ owner: { name: 'Priya', address: 'priya@guest.example' }, name: 'Tea' })
  const inbox = setUp(() => useInvites({ disabled: () => false, onBusy: () => {} }))
  await expect.poll(() => inbox.invites.length).toBe(1)
  const [tea = expect.unreachable()] = inbox.invites
  backend.faults.plan(ANSWER, { drop: 'after-effect' })
  await inbox.respond(tea, 'accepted')
  expect(inbox.rowErrors.size).toBe(1)
  // The same object is passed again, although the backend has already stored the acceptance. The
  // repeat has to end as accepted and remove the error left by the first try.
  await inbox.respond(tea, 'accepted')
  expect([inbox.invites[0]?.status, inbox.rowErrors.size]).toEqual(['accepted', 0])
})

test('a failure to answer an invitation is reported even after the pages were closed', async () => {
  const { scheduling, setUp, refuse } = await openOlderFlow()
  scheduling.inviteUser({ owner: { name: 'Priya', address: 'priya@guest.example' }, name: 'Tea' })
  const pages = setUp(effectScope)
  const inbox = pages.run(() => useInvites({ disabled: () => false, onBusy: () => {} }))
  await expect.poll(() => inbox?.invites.length).toBe(1)
  refuse(ANSWER)
  const [tea = expect.unreachable()] = inbox?.invites ?? []
  const answering = inbox?.respond(tea, 'accepted')
  // The request has started but not been awaited, so its refusal arrives after the scope has
  // ended. The toast names the invitation in its subtext, as no row is left to show the error.
  pages.stop()
  await answering
  expect(useAppToast().toasts.value).toMatchObject([
    { tone: 'error', text: i18n.global.t(`${ERRORS}.scheduling_conflict`), subtext: isolate('Tea') },
  ])
})
