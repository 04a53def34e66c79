import { chmodSync, chownSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { inject } from 'vitest'

/** Damages a message so that Dovecot can no longer read it. `folder` is a name such as ".Archive". */
export const damageMail = (address: string, subject: string, folder = '.'): void => {
  const maildir = join(inject('imapServer').folder, 'mail', address, 'mail', folder)
  const files = ['new', 'cur'].flatMap(part =>
    readdirSync(join(maildir, part)).map(name => join(maildir, part, name)),
  )
  for (const file of files.filter(path => readFileSync(path, 'latin1').includes(`Subject: ${subject}`))) {
    chownSync(file, 0, 0)
    chmodSync(file, 0)
  }
}
