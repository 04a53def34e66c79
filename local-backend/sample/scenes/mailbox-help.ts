import type { Scene } from '../../agent/scene.ts'

/**
 * Helps with a mailbox that could not be connected. The prompt from the application has one line for each
 * fact.
 */
const mailboxHelp: Scene = {
  name: 'mailbox help',
  markers: ['\nlogin username: '],
  async play(agent) {
    const factOf = (name: string) => new RegExp(`^${name}: (.+)$`, 'm').exec(agent.prompt)?.[1] ?? ''
    const email = factOf('address')
    await agent.say(
      `The attempt ended with "${factOf('error')}". Most providers want an app password here, not the one for their website.`,
    )
    const { outcome } = await agent.askForMailbox({
      reason: 'Make an app password in the settings of your provider, and try it again.',
      email,
      profile: factOf('provider'),
    })
    await agent.say(outcome === 'connected' ? `${email} is connected.` : 'Then we leave it for now.')
  },
}

export default mailboxHelp
