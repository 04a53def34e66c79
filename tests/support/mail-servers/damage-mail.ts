import { chmodSync, chownSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { inject } from 'vitest'

/** Damages a message so that Dovecot can no longer read it. `folder` is a name such as ".Archive". */
export const damageMail = (address: string, subject: string, folder = '.'): void => {
  const maildir = join(inject('imapServer').folder, 'mail', address, 'mail', folder)
  const files = ['new', 'cur'].flatMap(part =>
    readdirSync(join(maildir, part)).map(name => join(maildir, part, name)),
  )
  // Those that are damaged already can no longer be read.
  const readable = files.filter(path => statSync(path).mode & 0o400)
  for (const file of readable.filter(path => readFileSync(path, 'latin1').includes(`Subject: ${subject}`))) {
    // Where the tests run as root, the server reads mail as another user.
    if (process.getuid?.() === 0) chownSync(file, 0, 0)
    chmodSync(file, 0)
  }
}
