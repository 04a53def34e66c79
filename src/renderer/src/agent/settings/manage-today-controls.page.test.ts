/*
 * Checks the controls for sorting mail against a fake server whose state the tests change while
 * the controls are shown. One test goes from a failed load to a successful one and then counts the
 * scheduled skills. The other changes the list of excluded accounts behind the screen's back, to
 * prove that a switch does not overwrite it with an older copy.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { useEmailBrainStore } from '#renderer/brain/brain-store.ts'
import type { Account } from '#shared/types/account.ts'
import type { NativeAgentSkill, SkillSchedule, SortSettings } from '#shared/types/agent-home.ts'
import type { EmailSkill } from '#shared/types/email-brain.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import ManageTodayControls from './manage-today-controls.vue'

const success = <Data>(data: Data) => ({ success: true, data }) as const
const failure = { success: false, error: { message: 'No' } } as const

test('after a failure the settings can be loaded again, and a skill in both lists counts once', async () => {
  const schedule = { isActive: true } as SkillSchedule
  // The bridge reads this field at each call, so replacing it later makes “Try again” succeed
  // without opening a new bridge.
  const server = { settings: failure as object }
  openPageBridge({
    nativeAgent: {
      homeSortSettingsGet: () => server.settings as ReturnType<typeof success<SortSettings>>,
      homeSkills: () =>
        success([
          { slug: 'report', label: 'Report', schedule },
          { slug: 'tides', label: 'Tides', schedule: { isActive: false } },
        ] as NativeAgentSkill[]),
      homeLibrarySkills: () => success([]),
    },
    emailBrain: {
      getSkills: () =>
        success([{ slug: 'report', displayName: 'Report', triggerSummary: '', schedule } as EmailSkill]),
    },
    mail: {
      listAccounts: () =>
        success([{ id: 'imap-ada', email: 'ada@example.com', platform: 'imap' } as Account]),
    },
  })
  showComponent(ManageTodayControls, { pausedSchedules: 0 })
  await expect.element(page.getByRole('alert')).toMatchTextContent('could not be loaded')
  // Without settings no switch may appear, because it would show a state that nobody knows.
  expect(page.getByRole('switch').elements()).toEqual([])

  server.settings = success({ autoSortEnabled: true, triageDisabledAccounts: [] })
  await page.getByRole('button', { name: 'Try again' }).click()
  // A single account needs no switch of its own.
  await expect.element(page.getByRole('switch')).toBeChecked()
  // The retry button goes away once loading succeeds. Focus must move to another element then, or
  // keyboard users would have to start again from the top of the page.
  await expect.poll(() => document.activeElement).not.toBe(document.body)
  // `elements()` below reads the page once and does not retry, so the skills have to be loaded
  // first.
  await expect.poll(() => useEmailBrainStore().skillsCache).toHaveLength(1)
  const links = page.getByRole('button').elements()
  // “report” is active in both lists and “tides” is inactive, which makes 1. Adding up the lists
  // without comparing slugs would give 2.
  expect(links.map(({ textContent }) => textContent)).toEqual([
    expect.stringMatching(/^\s*Scheduled skills\s+1/),
  ])
})

test('an account that another device has excluded stays excluded when this one excludes the next', async () => {
  const server = { autoSortEnabled: true, triageDisabledAccounts: [] as readonly string[] }
  openPageBridge({
    nativeAgent: {
      // A copy, so that the later change to `server` cannot reach the settings that the controls
      // already hold.
      homeSortSettingsGet: () => success({ ...server }),
      homeSortSettingsUpdate: change => success(Object.assign(server, change)),
    },
    mail: {
      listAccounts: () =>
        success(['ada', 'ben'].map(name => ({ id: name, email: name, platform: 'imap' }) as Account)),
    },
  })
  showComponent(ManageTodayControls, { pausedSchedules: 0 })
  const mailbox = (name: string) => page.getByRole('switch', { name })
  await expect.element(mailbox('ada')).toBeChecked()
  // The screen still shows “ada” as switched on. Built from that old state, the next change would
  // send only `['ben']` and include “ada” again.
  server.triageDisabledAccounts = ['ada']
  await mailbox('ben').click()
  await expect.element(mailbox('ada')).not.toBeChecked()
  expect(server.triageDisabledAccounts).toEqual(['ada', 'ben'])
})
