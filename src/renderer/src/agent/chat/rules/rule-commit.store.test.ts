/*
 * Runs useNewRule in an effect scope against a test mailbox whose getSkills answer is first a
 * failure and then a list, and checks which run mode the remembered rule shows.
 */
import { expect, test } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { afterUse } from '#tests/support/after-use.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { rememberSavedRule } from '../../rules/saved-rule.ts'
import { useNewRule } from './rule-commit.ts'

test('a rule that was disabled elsewhere shows as disabled once the servers answer', async () => {
  const { brain, push } = openStores(await openQuietMailbox(0))
  const stopFailing = brain.intercept('getSkills', () => ({ success: false, error: { message: 'offline' } }))
  // Stored before useNewRule runs, because its immediate watcher on the scope reads the record at
  // once.
  rememberSavedRule('p1', { slug: 'boats', revision: '1', runMode: 'auto_execute', draftKey: 'k' })
  const scope = effectScope()
  afterUse(() => scope.stop())
  const rule = scope.run(() =>
    useNewRule({
      draft: () => null,
      scope: () => 'p1',
      agent: () => null,
      canSave: () => true,
    }),
  )
  push('onOpsNetworkStateChanged', { state: 'offline' })
  await nextTick()
  // A failed getSkills leaves the record as it was, so the remembered mode stays.
  expect(rule?.savedRule.value?.runMode).toBe('auto_execute')
  stopFailing()
  brain.intercept('getSkills', () => ({ success: true, data: [{ slug: 'boats', autoExecute: false }] }))
  push('onOpsNetworkStateChanged', { state: 'online' })
  // Polled because the refresh after coming online is asynchronous; autoExecute false then becomes
  // on_demand.
  await expect.poll(() => rule?.savedRule.value?.runMode).toBe('on_demand')
})
