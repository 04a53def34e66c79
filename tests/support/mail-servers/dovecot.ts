/*
 * Runs a Dovecot server for the tests as a child process. `startDovecot` prepares the folders,
 * then calls `tryToStart` with two new ports until an attempt succeeds. Each attempt writes a
 * whole configuration, worded for the installed version, and waits until the server listens or has
 * ended. All attempts use the same folder, so a later one overwrites the configuration of the one
 * before.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { userInfo } from 'node:os'
import { delimiter, join } from 'node:path'
import { freePort } from '../free-port.ts'
import { waitFor } from '../wait-for.ts'
import type { Certificates } from './certificates.ts'

/** An IMAP server on loopback. `port` offers STARTTLS, `tlsPort` uses TLS from the start. */
export type ImapServer = Readonly<{ port: number; tlsPort: number; folder: string }>

type RunningServer = ImapServer & { close(): Promise<void> }

const START_ATTEMPTS = 5

// Debian installs Dovecot in a folder that only root has in its PATH.
process.env.PATH += `${delimiter}/usr/sbin`

/**
 * `%u` is the full address, so each account has its own password file and accounts can be added
 * while the server runs. The `<` makes Dovecot read the PEM file instead of taking the path as the
 * value.
 */
const settingsOf23 = ({ folder }: ImapServer, { certificate, key }: Certificates): string => `
ssl_cert = <${certificate}
ssl_key = <${key}
passdb {
  driver = passwd-file
  args = ${folder}/passwords/%u
}
userdb {
  driver = static
  args = home=${folder}/mail/%u
}
mail_location = maildir:~/mail
service imap-login {
  service_count = 0
}
`

/**
 * Has to stay at the top of the configuration, because Dovecot 2.4 wants `dovecot_config_version`
 * before any other setting.
 */
const settingsOf24 = ({ folder }: ImapServer, { certificate, key }: Certificates): string => `
dovecot_config_version = 2.4.0
dovecot_storage_version = 2.4.0
ssl_server_cert_file = ${certificate}
ssl_server_key_file = ${key}
passdb passwd-file {
  passwd_file_path = ${folder}/passwords/%{user}
}
userdb static {
  fields {
    home = ${folder}/mail/%{user}
  }
}
mail_driver = maildir
mail_path = ~/mail
service imap-login {
  restart_request_count = unlimited
}
`

/**
 * Without `trim`, the line break after the output would end up in the configuration. A command
 * that fails throws, which ends the start without another attempt.
 */
const outputOf = (command: string, ...args: string[]): string =>
  execFileSync(command, args, { encoding: 'utf8' }).trim()

/** Debian 12 has Dovecot 2.3, Debian 13 has 2.4, and neither accepts the other's setting names. */
const settingsOfVersion = (server: ImapServer, certificates: Certificates): string =>
  (outputOf('dovecot', '--version').startsWith('2.3') ? settingsOf23 : settingsOf24)(server, certificates)

/**
 * The empty `chroot` values let Dovecot run without root. Mode 0 turns off the listener for login
 * penalties, so that tests with wrong passwords do not slow down later logins.
 */
const configurationOf = (server: ImapServer, certificates: Certificates, user: string): string => `
${settingsOfVersion(server, certificates)}
protocols = imap
listen = 127.0.0.1
base_dir = ${server.folder}/run
state_dir = ${server.folder}/run
log_path = ${server.folder}/dovecot.log
default_internal_user = ${user}
default_internal_group = ${outputOf('id', '-gn', user)}
default_login_user = ${user}

ssl = yes
mail_fsync = never
mail_max_userip_connections = 1000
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
  inet_listener imap {
    port = ${server.port}
  }
  inet_listener imaps {
    port = ${server.tlsPort}
  }
}
`

/** Starts Dovecot, also as root. It ends with this process at the latest, however that one ends. */
export const startDovecot = async (folder: string, certificates: Certificates): Promise<RunningServer> => {
  for (const name of ['run', 'mail', 'passwords']) mkdirSync(join(folder, name), { recursive: true })
  // Sets the mode separately, because the umask would reduce the one given to `mkdirSync`. As
  // root, the server runs as another user that must write here; in `passwords` it only reads.
  for (const path of [folder, join(folder, 'run'), join(folder, 'mail')]) chmodSync(path, 0o777)
  // Tries again, because another test run can take a free port before Dovecot has opened it.
  for (let attempt = 0; attempt < START_ATTEMPTS; attempt++) {
    const running = await tryToStart(
      { port: await freePort(), tlsPort: await freePort(), folder },
      certificates,
    )
    if (running) return running
  }
  throw new Error(`Dovecot did not start; its output or ${folder}/dovecot.log tells why`)
}

const tryToStart = async (server: ImapServer, certificates: Certificates): Promise<RunningServer | null> => {
  const isRoot = process.getuid?.() === 0
  const user = isRoot ? 'dovecot' : userInfo().username
  const configuration = join(server.folder, 'dovecot.conf')
  writeFileSync(configuration, configurationOf(server, certificates, user))

  // Only root can change its identity, so any other user starts the server as itself.
  const identity = isRoot ? ['--reuid', user, '--regid', user, '--clear-groups'] : []
  // `-F` keeps Dovecot in the foreground. As `setpriv` replaces itself with it, `program` is
  // Dovecot itself, and both `kill` and the signal on the parent's death reach it.
  const options = [...identity, '--pdeathsig', 'TERM', 'dovecot', '-F', '-c', configuration]
  const program = spawn('setpriv', options, { stdio: ['ignore', 'inherit', 'inherit'] })
  await once(program, 'spawn')
  // Listens from the start, because `exit` is emitted once and `close` would wait forever for one
  // that has passed.
  const ended = once(program, 'exit')
  const hasEnded = () => program.exitCode !== null || program.signalCode !== null
  // Dovecot writes this file when all its ports are open. An open port alone could belong to another program.
  const pidFile = join(server.folder, 'run', 'master.pid')
  // Also stops waiting when the process has ended, for instance because a port was taken, since
  // the file would then never appear.
  await waitFor('Dovecot to listen', () => hasEnded() || existsSync(pidFile))
  if (hasEnded()) return null
  return {
    ...server,
    close: async () => {
      program.kill()
      await ended
    },
  }
}
