/*
 * Follows one to-do through the agent's conversation to a sent mail and a calendar event. On the
 * way the agent's stream breaks once, saving the project's files fails, and the application is
 * killed. After the restart the cards must still know what was done, the files must catch up on
 * the server, and neither the mail nor the event may exist twice.
 */
import { expect, test } from 'vitest'
import { projectFiles } from '#local-backend/agent/project-files.ts'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { startDelivery } from '#local-backend/mail/sending/delivery.ts'
import type { TravellingMail } from '#local-backend/mail/sending/travelling-mail.ts'
import { PRIYA } from '#local-backend/sample/recent/people.ts'
import { parseQorcalFile } from '#shared/agent/calendar-action-file.ts'
import { parseVedovudFile } from '#shared/agent/email-draft-file.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { FILE_SAVE_ROUTE } from './support/app/draft-cards.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { SEND_ROUTE } from './support/queue/open-composer.ts'

const [MAIL, MEETING] = ['Answer.vedovud', 'Meeting.qorcal']

/** Opens the agent's home, and records everything that reaches Priya. */
const openHome = async () => {
  // The screen is created without signing in, so that the delivery is running before the
  // application can send anything.
  const screen = await createMailScreen({ isLifelike: true })
  const { store, faults, requests } = screen.app.backend
  const received: TravellingMail[] = []
  const imapInbox = {
    address: PRIYA.address,
    // Mail for Priya's address ends up in this array instead of a mailbox, in the order of its
    // arrival.
    append: async (mail: TravellingMail) => void received.push(mail),
  }
  startDelivery(store, { imapInbox })
  await screen.signIn()
  const scripted = store.of(scriptedAgent)
  const agent = agentScreen(screen)
  await agent.open()
  return {
    ...agent,
    app: screen.app,
    faults,
    requests,
    received,
    conduct: scripted.conduct,
    calendar: await openCalendar(store),
    conversationName: () =>
      scripted.projects.list().find(({ name }) => name.includes('Priya the samples'))?.name ?? '',
    // The caller does not know the project's id, so this looks through all projects and takes the
    // first that has a file at the path.
    readFile: (path: string): string => {
      const texts = scripted.projects
        .all()
        .map(({ id }) => store.of(projectFiles).find(id, path)?.content.text)
      return texts.find(text => text !== undefined) ?? ''
    },
    openFile: (name: string) =>
      agent.deliveredFile(name).getByRole('button', { name: 'Open', exact: true }).click(),
  }
}

test('a to-do that the agent takes over makes one mail and one event, although the connection breaks and the application is killed', async () => {
  const home = await openHome()
  const {
    app,
    conduct,
    faults,
    requests,
    calendar,
    received,
    page,
    transcript,
    sidePane,
    deliveredFile,
    openFile,
  } = home
  let words = 0
  // Only frames with a delta are counted, because the && skips the increment for others. The
  // comparison holds once, at the twelfth: the count then goes on to 13, so the resumed stream is
  // not broken again.
  conduct.breaksWith = ({ delta }) => delta !== undefined && ++words === 12
  await page().getByRole('article').getByText('Tell Priya').click()
  await page().getByRole('button', { name: 'Plan a meeting', exact: true }).click()
  await transcript().getByText('Two working days from now you have time.').waitFor()
  await page().getByRole('radio', { name: 'Afternoon' }).click()
  await transcript().getByText('Read both, and change what you like.').waitFor()

  const mail = () => sidePane(MAIL)
  await openFile(MAIL)
  await mail().getByRole('textbox', { name: 'Message', exact: true }).focus()
  await page().keyboard.type('Bring a coat. ')
  // Keeps the changes of the project's files from the server until the application is killed.
  const isHeld = Promise.withResolvers<void>()
  // Holding the send leaves time to plan the next fault. Once the request has arrived, saving is
  // blocked, and only then may the send finish; otherwise the file could be saved as sent before
  // the block is there.
  faults.plan(SEND_ROUTE, { heldUntil: isHeld.promise })
  await mail().getByRole('button', { name: 'Send', exact: true }).click()
  await requests.waitFor(SEND_ROUTE)
  const letSave = faults.plan(FILE_SAVE_ROUTE, { drop: 'before-effect' }, Number.POSITIVE_INFINITY)
  isHeld.resolve()
  await deliveredFile(MAIL).getByText('Sent').waitFor()

  const meeting = () => sidePane(MEETING)
  await openFile(MEETING)
  await meeting().getByRole('textbox', { name: 'Title' }).fill('Larch with Priya')
  await meeting().getByRole('button', { name: 'Create event' }).click()
  await deliveredFile(MEETING).getByText('Confirmed').waitFor()
  await app.process().kill()
  // The block ends after the kill, so no save from the first run can slip through. What the files
  // say later was written after the restart.
  letSave()
  await app.startAgain()

  await home.open()
  await home.openPast(home.conversationName())
  // The server's files have not been told of either action at the time of the kill, yet both cards
  // must show the final state.
  await deliveredFile(MAIL).getByText('Sent').waitFor()
  await deliveredFile(MEETING).getByText('Confirmed').waitFor()
  await openFile(MAIL)
  await mail().getByText('Sent').first().waitFor()
  // Without a Send button the user cannot send the same mail again.
  expect(await mail().getByRole('button', { name: 'Send', exact: true }).count()).toBe(0)
  await openFile(MEETING)
  await meeting().getByRole('button', { name: 'Open in the calendar' }).waitFor()
  // The files are polled, because the repeated save may come later than the card's text.
  await expect.poll(() => parseVedovudFile(home.readFile(MAIL))?.sentAt).toBeTruthy()
  await expect.poll(() => parseQorcalFile(home.readFile(MEETING))?.confirmedAt).toBeTruthy()
  // The exact list also rules out a third mail. The typed sentence must be in the answer, which
  // shows that the edited text was sent, and not in the invitation.
  expect(received.map(({ subject, written }) => [subject, written?.text.includes('Bring a coat.')])).toEqual([
    ['Re: Harbour footbridge: the railing', true],
    ['Invitation: Larch with Priya', false],
  ])
  expect(calendar.calendars.events.filter(({ title }) => title === 'Larch with Priya')).toHaveLength(1)
})
