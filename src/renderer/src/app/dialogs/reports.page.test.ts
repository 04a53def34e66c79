/*
 * Mounts the crash notice and the feedback form in a browser page and checks what they submit,
 * show and record. Each test first calls openService, which puts a scripted bridge in place of the
 * main process and returns arrays that keep filling as the dialog makes calls. Then showCrash or
 * showForm plays the parent, which hides the dialog when it asks to be closed. The remaining
 * helpers make picture files, deliver them through paste and drop events, and read back the size
 * and colour of the thumbnails.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import type { CrashNotice } from '#shared/types/crash-notice.ts'
import type { FeedbackResult, FeedbackSubmission } from '#shared/types/feedback.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import CrashNoticeModal from './crash-notice.vue'
import FeedbackModal from './feedback-form.vue'

const SENT: FeedbackResult = { success: true, feedbackId: 'f1', logs: 'attached' }

/** Opens a service for reports that gives these answers in turn. An error stands for a call that fails. */
const openService = (...answers: (FeedbackResult | Error | Promise<FeedbackResult>)[]) => {
  // Both lists are handed out while still empty and are filled in place, so a test can take them
  // apart before anything has been sent.
  const events = recordCalls<[name: string, properties: object]>()
  const submissions: FeedbackSubmission[] = []
  openPageBridge({
    tracking: { event: events.answer },
    feedback: {
      // Every report here is made while the mail context fails to load, so the tests also show
      // that a submission does not depend on it.
      getMailContext() {
        throw new Error('closed')
      },
      submit(submission) {
        submissions.push(submission)
        // When the answers run out, a further submission fails like a broken call, but it is still
        // recorded. A test that counts submissions would therefore notice it.
        const answer = answers.shift() ?? new Error('One submission too many')
        // An error is thrown, which is a different path for the dialog than a returned answer with
        // success false. A promise is passed on as it is, so the test decides when the sending
        // ends.
        if (answer instanceof Error) throw answer
        return answer
      },
    },
  })
  // The bridge lives on the global object and would otherwise still be there for the next test,
  // with the answers of this one.
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  return { submissions, events: events.calls }
}

const showCrash = (notice: Partial<CrashNotice>) => {
  const visible = ref(true)
  const onClose = () => {
    visible.value = false
  }
  // The inner function reads visible when it renders, so a change of the ref draws the dialog
  // again with the new value.
  showComponent({ setup: () => () => h(CrashNoticeModal, { visible: visible.value, notice, onClose }) })
}

/**
 * A name given as text has to match as a whole: 'Send' must not find 'Sending…'.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })

test('after a failed report of a crash the dialog stays open, and the user can try again', async () => {
  // Held open until the test resolves it, so that the state during the second attempt can be
  // examined.
  const answer = Promise.withResolvers<FeedbackResult>()
  const { submissions, events } = openService(new Error('no line'), answer.promise)
  showCrash({})
  const dialog = page.getByRole('alertdialog')
  await expect.element(button('Close')).toHaveFocus()
  await button('Send report with logs').click()
  await expect.element(page.getByText(/could not be sent/)).toBeVisible()
  await expect.element(button('Send report with logs')).toHaveFocus()

  await userEvent.keyboard('{Enter}')
  await expect.element(button('Sending…')).toBeDisabled()
  // Escape must do nothing while the report is on its way.
  await userEvent.keyboard('{Escape}')
  await expect.element(dialog).toBeVisible()
  // The report has arrived although its logs have not. That counts as success: the dialog closes,
  // and the event says logs_attached: false together with the stage.
  answer.resolve({ ...SENT, logs: 'failed', logsFailureStage: 'upload' })
  await expect.element(dialog).not.toBeInTheDocument()
  expect(submissions).toHaveLength(2)
  expect(submissions[1]).toMatchObject({ feedbackType: 'bug_report', includeLogs: true, images: [] })
  // The notice was empty, so these are the fallback values, and there is no crashed_at line
  // because no time was given.
  expect(submissions[1]?.content).toBe(
    'Automatic renderer-crash report.\nreason: unknown\nexit_code: -1\nconsecutive_crashes: 1',
  )
  expect(events).toEqual([
    ['error_crash_notice_shown', { reason: 'unknown', exit_code: -1, crash_count: 1 }],
    ['error_crash_logs_upload_started', { crash_count: 1 }],
    ['error_crash_logs_upload_failed', { reason: 'exception' }],
    ['error_crash_logs_upload_started', { crash_count: 1 }],
    [
      'error_crash_logs_upload_succeeded',
      { crash_count: 1, logs_attached: false, logs_failure_stage: 'upload' },
    ],
  ])
})

test('a report identifies the crash, and the user can decline to send it', async () => {
  const { submissions, events } = openService({ success: false, error: 'HTTP 500', logs: 'failed' })
  // Months count from zero in Date.UTC, so 0 is January, as in the crashed_at line expected below.
  const notice = { reason: 'crashed', exitCode: 5, crashCount: 2, atMs: Date.UTC(2026, 0, 2) }
  showCrash(notice)
  await button('Send report with logs').click()
  await expect.element(page.getByText(/could not be sent/)).toBeVisible()
  expect(submissions[0]?.content).toContain('consecutive_crashes: 2\ncrashed_at: 2026-01-02T00:00:00.000Z')
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  // Skips the events for showing the notice and starting the upload. A returned failure is
  // recorded as api_error, while the thrown one in the test above is recorded as exception.
  expect(events.slice(2)).toEqual([
    ['error_crash_logs_upload_failed', { reason: 'api_error' }],
    ['error_crash_notice_dismissed', { crash_count: 2 }],
  ])
})

/**
 * Returns visible so that a test can open the same mounted form again after it was closed, and see
 * what it has kept.
 */
const showForm = () => {
  const visible = ref(true)
  const onClose = () => {
    visible.value = false
  }
  showComponent({
    setup: () => () => h(FeedbackModal, { visible: visible.value, screenshotBase64: 'c2NyZWVu', onClose }),
  })
  return { visible }
}
const textBox = page.getByRole('textbox')
/**
 * Looks the pictures up on each call, which lets expect.poll repeat it until the form has added
 * them.
 */
const thumbnails = () => [...document.querySelectorAll<HTMLImageElement>('[role="dialog"] li img')]

const drawPhoto = async (width: number, height: number): Promise<File> => {
  const canvas = new OffscreenCanvas(width, height)
  // Nothing is drawn on the canvas: all of it is transparent.
  canvas.getContext('2d')
  // convertToBlob makes a PNG unless told otherwise, so the transparency is kept and the type
  // given here is true.
  return new File([await canvas.convertToBlob()], 'photo.png', { type: 'image/png' })
}

/** Two frames of one pixel: the first is green, the second red. */
const ANIMATION = Uint8Array.fromHex(
  [
    '474946383961010001008000000080 00ff0000',
    '21ff0b4e45545343415045322e300301000000',
    '21f904000a0000002c00000000010001000002024401 00',
    '21f904000a0000002c00000000010001000002024c01 00',
    '3b',
  ]
    .join('')
    .replaceAll(' ', ''),
)

const transferOf = (files: readonly File[], html = ''): DataTransfer => {
  const transfer = new DataTransfer()
  for (const file of files) transfer.items.add(file)
  if (html) transfer.setData('text/html', html)
  return transfer
}
/** Pastes, and returns whether the browser still pastes by itself. */
const paste = (clipboardData: DataTransfer): boolean =>
  textBox
    .element()
    .dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))

/**
 * Shrinks the picture to one pixel and returns its red, green, blue and alpha. Decoding comes
 * first, because an image that has not loaded would draw nothing.
 */
const colorOf = async (picture: HTMLImageElement): Promise<readonly number[]> => {
  await picture.decode()
  const context = new OffscreenCanvas(1, 1).getContext('2d')
  context?.drawImage(picture, 0, 0, 1, 1)
  return [...(context?.getImageData(0, 0, 1, 1).data ?? [])]
}

test('pictures in a report are made smaller, and one that cannot be read is named', async () => {
  const { submissions } = openService(SENT)
  const { visible } = showForm()
  const photo = await drawPhoto(5472, 3648)
  // Its type says PNG, but its content cannot be decoded, so it gets past a check of the type and
  // fails only when it is read.
  const broken = new File(['no picture'], 'broken.png', { type: 'image/png' })
  const animation = new File([ANIMATION], 'wave.gif', { type: 'image/gif' })
  const notes = new File(['%PDF'], 'notes.pdf', { type: 'application/pdf' })
  // False means that the form took the paste over: the markup holds nothing but the picture
  // itself.
  expect(paste(transferOf([photo], '<img src="photo.png">'))).toBe(false)
  await expect.poll(thumbnails).toHaveLength(1)
  const drop = new DragEvent('drop', {
    dataTransfer: transferOf([broken, notes, animation]),
    bubbles: true,
    cancelable: true,
  })
  textBox.element().dispatchEvent(drop)
  await expect.poll(thumbnails).toHaveLength(2)
  const refusal = page.getByText('broken.png could not be added. Choose a PNG or JPEG picture.')
  await expect.element(refusal).toBeVisible()
  const [small, wave] = thumbnails()
  if (!small || !wave) throw new Error('Two pictures are missing')
  // The scale is 1600 / 5472, about 0.2924, and 3648 times that is 1066.7, which rounds to 1067.
  expect([small.naturalWidth, small.naturalHeight]).toEqual([1600, 1067])
  expect(await colorOf(small)).toEqual([255, 255, 255, 255])
  // JPEG changes colours a little, so a clear lead of green is enough to prove the first frame.
  // The defaults make the check fail if no colour could be read.
  const [red = 255, green = 0] = await colorOf(wave)
  expect(green - red).toBeGreaterThan(100)

  // The text of a web page often comes with a picture of itself.
  expect(paste(transferOf([photo], '<p>Some words</p>'))).toBe(true)
  await textBox.fill(' It is slow. ')
  await expect.element(button('Send')).toBeEnabled()
  // A picture that is still being made smaller is sent too.
  paste(transferOf([photo]))
  ;(button('Send').element() as HTMLElement).click()
  await expect.element(page.getByText('Thank you')).toBeVisible()
  expect(submissions).toMatchObject([
    { content: 'It is slow.', feedbackType: 'support', includeLogs: true, screenshotBase64: 'c2NyZWVu' },
  ])
  // Three pictures: the first photo, the animation, and the photo pasted just before the click.
  // The 23 characters are exactly the length of the expected prefix.
  expect(submissions[0]?.images.map(image => image.slice(0, 23))).toEqual(
    Array(3).fill('data:image/jpeg;base64,'),
  )

  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  // Opening the form again after a sent report must start with an empty one.
  visible.value = true
  await expect.element(textBox).toHaveValue('')
  expect(thumbnails()).toEqual([])
})

test('closing the form discards the report', async () => {
  // No answers are prepared, since nothing should be sent here.
  openService()
  const { visible } = showForm()
  await textBox.fill('It is slow.')
  await userEvent.keyboard('{Escape}')
  expect(visible.value).toBe(false)
  visible.value = true
  await expect.element(textBox).toHaveValue('')
})

test('a report that could not be sent keeps its text and pictures, and one without its logs says so', async () => {
  const slow = Promise.withResolvers<FeedbackResult>()
  const failed = { success: false, logs: 'not_requested' } as const
  const withoutLogs: FeedbackResult = { ...SENT, logs: 'failed', logsFailureStage: 'put' }
  // One answer for each of the four attempts: a refusal with a key for its message, a refusal
  // without one, a call that fails, and a success that lost its logs.
  openService(slow.promise, { ...failed, error: 'HTTP 500' }, new Error('no line'), withoutLogs)
  showForm()
  await textBox.fill('   ')
  await expect.element(button('Send')).toBeDisabled()
  await textBox.fill('It is slow.')
  paste(transferOf([await drawPhoto(30, 20)]))
  await expect.poll(thumbnails).toHaveLength(1)

  // Only these two functions are replaced, so promises and the drawing of the page go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  ;(button('Send').element() as HTMLElement).click()
  await vi.advanceTimersByTimeAsync(1499)
  // Reads the page at once instead of waiting, so the message is checked on both sides of the
  // change at 1500 ms.
  expect(page.getByText('Collecting the logs…').elements()).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(1)
  expect(page.getByText('Sending the logs…').elements()).toHaveLength(1)
  vi.useRealTimers()
  await userEvent.keyboard('{Escape}')
  slow.resolve({ ...failed, errorKey: 'common.notSignedIn' })

  // Each round checks the outcome of the attempt before it and then sends again. The third click
  // therefore gets the last answer, which is checked after the loop.
  for (const text of [/Not signed in/, /sent. Try again/, /Check your network/]) {
    await expect.element(page.getByText(text)).toBeVisible()
    await expect.element(textBox).toHaveFocus()
    await expect.element(textBox).toHaveValue('It is slow.')
    expect(thumbnails()).toHaveLength(1)
    await button('Send').click()
  }
  await expect
    .element(page.getByText('Your report has arrived, but its logs could not be sent.'))
    .toBeVisible()
})
