/*
 * Runs a real Dovecot server for tests as a child process. Starting it reserves two ports,
 * prepares the folders, writes a configuration from the same values that the caller gets back, and
 * resolves once the plain port accepts connections. Closing it sends a signal and waits until the
 * process is gone.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { userInfo } from 'node:os'
import { join } from 'node:path'
import type { Certificates } from './certificates.ts'
import { freePort } from './free-port.ts'
import { waitFor } from './wait-for.ts'

/** On loopback. `port` offers STARTTLS, `tlsPort` speaks TLS from the first byte. */
export type ImapServer = Readonly<{ port: number; tlsPort: number; folder: string }>

/**
 * The `<` before a path makes Dovecot read the value from that file. Passwords are looked up in
 * one file per user name, so an account can be added by writing a file, without a new
 * configuration.
 */
const configurationOf = (server: ImapServer, certificates: Certificates, user: string): string => `
protocols = imap
listen = 127.0.0.1
base_dir = ${server.folder}/run
state_dir = ${server.folder}/run
log_path = ${server.folder}/dovecot.log
default_internal_user = ${user}
default_internal_group =
default_login_user = ${user}

ssl = yes
ssl_cert = <${certificates.certificate}
ssl_key = <${certificates.key}

passdb {
  driver = passwd-file
  args = ${server.folder}/passwords/%u
}
userdb {
  driver = static
  args = home=${server.folder}/mail/%u
}
mail_location = maildir:~/mail
mail_fsync = never
mail_max_userip_connections = 0
first_valid_uid = 1

namespace inbox {
  inbox = yes
  separator = /
  mailbox Archive {
    auto = subscribe
    special_use = \\Archive
  }
  mailbox Drafts {
    auto = subscribe
    special_use = \\Drafts
  }
  mailbox Junk {
    auto = subscribe
    special_use = \\Junk
  }
  mailbox Sent {
    auto = subscribe
    special_use = \\Sent
  }
  mailbox Trash {
    auto = subscribe
    special_use = \\Trash
  }
}

auth_failure_delay = 0
service anvil {
  chroot =
  unix_listener anvil-auth-penalty {
    mode = 0
  }
}
service imap-login {
  chroot =
  service_count = 0
  inet_listener imap {
    port = ${server.port}
  }
  inet_listener imaps {
    port = ${server.tlsPort}
  }
}
`

/**
 * Rejects instead of returning false when the connection is refused, because `once` rejects on an
 * error event. The socket is destroyed either way.
 */
const isOpen = async (port: number): Promise<boolean> => {
  const connection = connect(port, '127.0.0.1')
  try {
    await once(connection, 'connect')
    return true
  } finally {
    connection.destroy()
  }
}

/** Starts Dovecot, as root too. It ends with this process at the latest, however that one ends. */
export const startDovecot = async (
  folder: string,
  certificates: Certificates,
): Promise<ImapServer & { close(): Promise<void> }> => {
  const server = { port: await freePort(), tlsPort: await freePort(), folder }
  const isRoot = process.getuid?.() === 0
  const user = isRoot ? 'dovecot' : userInfo().username
  for (const name of ['run', 'mail', 'passwords']) mkdirSync(join(folder, name), { recursive: true })
  // A mode given to mkdir would be narrowed by the umask. Under root, the user `dovecot` has to
  // write into folders that root owns.
  for (const path of [folder, join(folder, 'run'), join(folder, 'mail')]) chmodSync(path, 0o777)
  const configuration = join(folder, 'dovecot.conf')
  writeFileSync(configuration, configurationOf(server, certificates, user))

  const identity = isRoot ? ['--reuid', user, '--regid', user, '--clear-groups'] : []
  // `setpriv` replaces itself with Dovecot, so signals to this child reach Dovecot, and `-F` keeps
  // it in the foreground. The kernel sends TERM when the parent dies, even if that was killed and
  // could not clean up.
  const options = [...identity, '--pdeathsig', 'TERM', 'dovecot', '-F', '-c', configuration]
  const program = spawn('setpriv', options, { stdio: ['ignore', 'inherit', 'inherit'] })
  const ended = once(program, 'exit')
  // Also rejects after a normal close. That is no unhandled rejection, because the race below has
  // subscribed to this promise.
  const endedEarly = ended.then(() => {
    throw new Error(`Dovecot did not start; ${folder}/dovecot.log tells why`)
  })
  await Promise.race([waitFor('Dovecot to listen', () => isOpen(server.port)), endedEarly])
  return {
    ...server,
    close: async () => {
      program.kill()
      await ended
    },
  }
}
