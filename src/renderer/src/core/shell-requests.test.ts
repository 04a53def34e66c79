/*
 * Checks that the window hears each request to open a page of the settings or a workspace, even
 * when it repeats the last one.
 */
import { expect, test } from 'vitest'
import { watch } from 'vue'
import {
  requestSettings,
  requestWorkspace,
  useSettingsNavigation,
  useWorkspaceNavigation,
} from './shell-requests.ts'

test('a second request for the same place counts again', () => {
  const heard: unknown[] = []
  // With the default flush, requests made in one go would reach the watcher as one call.
  for (const { request } of [useSettingsNavigation(), useWorkspaceNavigation()])
    watch(request, asked => heard.push(asked), { flush: 'sync' })
  requestSettings('general', { focus: 'aiWriteOpen' })
  requestSettings('accounts')
  requestSettings('accounts')
  requestWorkspace('brain')
  requestWorkspace('brain')
  expect(heard).toEqual([
    { tab: 'general', focus: 'aiWriteOpen' },
    { tab: 'accounts' },
    { tab: 'accounts' },
    { workspace: 'brain' },
    { workspace: 'brain' },
  ])
})
