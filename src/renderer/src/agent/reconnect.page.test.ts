/*
 * Shows seven components while their requests fail as offline, then announces that the network is
 * back and expects each of them to ask again without a click. The fake answers write a name into
 * one shared list, which is the only record of who asked.
 */
import { expect, test } from 'vitest'
import { h } from 'vue'
import { BrainCategoriesEditor, BrainSkillsManager } from '#renderer/brain/editors.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import AutomationActivity from './automation-activity.vue'
import ConnectorsBrowser from './connectors/connectors-browser.vue'
import AgentPicker from './dezarud/agent-picker.vue'
import ManageTodayControls from './settings/manage-today-controls.vue'
import ShareDialog from './sharing/share-dialog.vue'

test('content that was opened offline loads automatically once the servers answer', async () => {
  const asked: string[] = []
  // Takes the name first and returns the handler, so that one function serves all seven requests
  // and notes the name at the time of the call.
  const failing = (name: string) => () => {
    asked.push(name)
    return { success: false, error: { message: 'offline', code: 'EOFFLINE' } } as const
  }
  const { push } = openPageBridge({
    mail: { opsGetNetworkState: () => ({ success: true, data: { state: 'offline' } }) as never },
    emailBrain: {
      getCategories: failing('categories'),
      getSkills: failing('skills'),
      listRuleActivity: failing('activity'),
    },
    nativeAgent: {
      connectorsList: failing('connectors'),
      getProjectShareState: failing('sharing'),
      homeSortSettingsGet: failing('sorting'),
      dezarudChatAgents: failing('team agents'),
    },
  })
  const selected = { id: 'agent_1', serverId: 'srv_1', displayName: 'Tom', runtime: 'local', status: '' }
  showComponent(() => [
    h(BrainCategoriesEditor),
    h(BrainSkillsManager),
    h(AutomationActivity, { ruleNames: new Map() }),
    h(ManageTodayControls, { pausedSchedules: 0 }),
    h(AgentPicker, { selected: { ...selected, serverSlug: '', serverName: '', description: '' } }),
    h(ConnectorsBrowser),
    h(ShareDialog, { projectId: 'p', title: '', runningSaves: new Map() }),
  ])
  const names = ['activity', 'categories', 'connectors', 'sharing', 'skills', 'sorting', 'team agents']
  // Compared as a sorted set, because neither the order of the requests nor their number per
  // component matters here.
  await expect.poll(() => [...new Set(asked)].toSorted()).toEqual(names)
  // Waits until failures are on screen, so that the push below reaches components that have
  // already given up.
  await expect.poll(() => document.querySelectorAll('[role=alert]').length).toBeGreaterThan(3)

  // Emptied before the push, so that the next check can only be met by new requests. They fail as
  // well, since only the asking is tested.
  asked.length = 0
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => [...new Set(asked)].toSorted()).toEqual(names)
})
