/*
 * Plays the main process in a browser page: a learning event is pushed through the fake bridge,
 * and the toast it raises must show, navigate, mute and vanish. Mute requests and forwarded
 * warnings go into one list, so their order is checked too.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h } from 'vue'
import ToastHost from '#renderer/components/toast-host.vue'
import { useWorkspaceNavigation } from '#renderer/core/shell-requests.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useEmailBrainLearningToast } from './learning-toast.ts'

const notice = (text: string) => page.getByText(text, { exact: false })

test('a toast says what was learned, opens the page, can mute its kind, and ends with the session', async () => {
  const heard: unknown[] = []
  const { push } = openPageBridge({
    emailBrain: {
      setLearningToastSilenced(preference) {
        // The request is refused so that the warning about a failed call is covered as well.
        heard.push(preference)
        return { success: false, error: { message: 'Busy' } }
      },
    },
    log: {
      forward({ level, message }) {
        // Showing a toast logs at info level, which would otherwise get into the list.
        if (level === 'warn') heard.push(message)
        return { success: true, data: true }
      },
    },
  })
  const learn = (summary: string) =>
    push('emailBrain', 'onLearningToast', {
      summary,
      whatChanged: ['Closing'],
      sectionUpdatesApplied: 1,
      at: 1,
    })
  showComponent({
    setup() {
      useEmailBrainLearningToast()
      return () => h(ToastHost)
    },
  })

  learn('**Closing:** <b>Cheers</b>. More')
  // The asterisks and the second sentence are gone, but the tags stay as characters, since the
  // summary is text and not HTML.
  await expect.element(notice('Closing: <b>Cheers</b>.')).toBeVisible()
  await page.getByRole('button', { name: 'View' }).click()
  expect(useWorkspaceNavigation().request.value).toEqual({ workspace: 'brain' })
  await expect.element(notice('Closing: <b>Cheers</b>.')).not.toBeInTheDocument()

  learn('Short mails')
  await page.getByRole('button', { name: 'Turn these notices off' }).click()
  await expect.element(notice('Short mails')).not.toBeInTheDocument()
  // Polled, because the warning follows only after the refusal has come back.
  await expect
    .poll(() => heard)
    .toEqual([{ silenced: true }, '[EmailBrainLearningToast] setLearningToastSilenced ipc failed err:Busy'])

  learn('Long mails')
  await expect.element(notice('Long mails')).toBeVisible()
  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  await expect.element(notice('Long mails')).not.toBeInTheDocument()
})
