// The skills that the sample user has written for the agent.

export const OWN_SKILLS = [
  {
    icon: 'file',
    markdown: `---
name: weekly-site-report
display_name: Weekly site report
description: Sums up what has happened on the sites since last Monday
---
Read the mail of the last seven days that comes from a site. Write one paragraph for each site: what is finished, what is late, and who waits for an answer.
`,
  },
  {
    icon: 'mail',
    markdown: `---
name: client-update
display_name: Update for a client
description: Writes a friendly update from the last messages about a project
surface: email
---
Ask for the project if it is not named. Then write an update of at most five sentences, without figures that the client has not seen yet.
`,
  },
] as const
