// A proxy in front of Dovecot that answers chosen commands itself.

import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { connect, createServer } from 'node:tls'
import { inject } from 'vitest'
import { afterUse } from '../after-use.ts'

type Rule = { readonly command: RegExp; readonly answer: string; times: number }

export const openAnsweringProxy = async (serverPort: number) => {
  const { certificate, key } = inject('certificates')
  const rules: Rule[] = []
  const proxy = createServer({ cert: readFileSync(certificate), key: readFileSync(key) }, client => {
    const server = connect({ host: 'localhost', port: serverPort })
    const end = () => {
      for (const socket of [client, server]) socket.destroy()
    }
    for (const socket of [client, server]) socket.on('error', end).on('close', end)
    // Hides the compression that Dovecot 2.4 offers, because compressed commands could not be read here.
    server.on('data', (data: Buffer) =>
      client.write(data.toString('latin1').replaceAll(' COMPRESS=DEFLATE', ''), 'latin1'),
    )
    client.on('data', (data: Buffer) => {
      const command = data.toString('latin1')
      const rule = rules.find(each => each.times > 0 && each.command.test(command))
      if (!rule) {
        server.write(data)
        return
      }
      rule.times--
      const answer = `${rule.answer.replace('TAG', command.split(' ')[0] ?? '')}\r\n`
      client.write(answer, () => answer.startsWith('* BYE') && end())
    })
  })
  await once(proxy.listen(0, '127.0.0.1'), 'listening')
  afterUse(() => proxy.close())
  return {
    tlsPort: (proxy.address() as AddressInfo).port,
    /**
     * Answers a command. "TAG" stands for its tag, and after "* BYE" the connection closes. The returned function ends
     * this.
     */
    answer(command: RegExp, answer: string, times = Infinity): () => void {
      const rule = { command, answer, times }
      rules.push(rule)
      return () => {
        rule.times = 0
      }
    },
  }
}
