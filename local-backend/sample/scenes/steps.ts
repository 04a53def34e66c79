/*
 * Plays a script of tool calls whose results are written down in advance, so no command runs and
 * no workspace file changes. Each `Step` goes through the local `run`, which opens the call, waits
 * and hands back the prepared result. The calls follow one another, except for the group in
 * `AT_ONCE`, which overlaps and has to end before the scene goes on to the skills.
 */
import type { Scene } from '../../agent/scene.ts'
import { readSampleFile } from '../sample-files.ts'

/**
 * Read once when the module loads, so a missing file shows up at import and not in the middle of
 * the scene.
 */
const TIDE = readSampleFile('tide.py').toString()
const STEP_MS = 700

/** Numbers the lines of a file, as the agent's tool for reading does. */
const numbered = (text: string): string => {
  // `trimEnd` drops the final line break, which would otherwise add an empty numbered line. The
  // text "a\nb\n" becomes "00001: a" and "00002: b".
  const lines = text.trimEnd().split('\n')
  return `<file path="tide.py">\n${lines.map((line, index) => `${String(index + 1).padStart(5, '0')}: ${line}`).join('\n')}\n</file>`
}

const EXAMPLE_SKILLS = `Three example skills:

- **meeting-prep**: gathers what was written about a meeting
- **site-report**: sums up a week on the site
- **tender-check**: looks for what a tender still lacks`

const SKILL_TEXT = `**Skill:** site-report

**SKILL.md Content:**
\`\`\`markdown
# Site report

Sum up the week in five lines: what was built, what was decided, what is late, who waits for whom, and what comes next. Name each site once, and never guess a date.
\`\`\``

const BROKEN_SKILL = `**Status: FAILED**

Errors (must fix):
- The description is missing
- The name holds a capital letter`

/** One tool call: the tool's name, its arguments and its result. */
type Step = readonly [tool: string, parameters: object, result: string]

/**
 * Played in this order, one after another. The failed validation is an ordinary result text here,
 * not a thrown error.
 */
const SKILLS: readonly Step[] = [
  ['list_example_skills', {}, EXAMPLE_SKILLS],
  ['read_example_skill', { skill_name: 'site-report' }, SKILL_TEXT],
  [
    'init_skill',
    { skill_name: 'bridge-watch' },
    'Skill "bridge-watch" initialized successfully at /workspace/skills/bridge-watch',
  ],
  ['validate_skill', { skill_path: '/workspace/skills/Bridge-watch' }, BROKEN_SKILL],
  [
    'package_skill',
    { skill_path: '/workspace/skills/bridge-watch' },
    "Skill 'bridge-watch' packaged.\n\n**Output file:** /workspace/out/bridge-watch.skill\n**Download URL:** https://files.example/bridge-watch.skill",
  ],
  ['skill', { name: 'site-report' }, '# Site report\n\nSum up the week in five lines.'],
]

const AT_ONCE: readonly Step[] = [
  [
    'webfetch',
    { url: 'https://www.harbour.example/tides' },
    'High tide at 06:12 and 18:40. Low tide at 00:05 and 12:27.',
  ],
  ['glob', { pattern: '**/*.py' }, 'tide.py\ntools/lamps.py'],
  ['bash', { command: 'python3 tide.py --next', description: 'Work out the next high tide' }, '18:40'],
]

/**
 * Calls every tool that the application shows in its own way, an unknown one, one that fails, and three at
 * the same time.
 */
const steps: Scene = {
  name: 'steps',
  async play(agent) {
    // The wait is inside the callback, so the result arrives only after `ms`, which is 700 unless
    // the caller gives another time.
    const run = ([tool, parameters, result]: Step, ms = STEP_MS) =>
      agent.callTool(tool, parameters, async () => {
        await agent.wait(ms)
        return result
      })
    await agent.say('I look at the tide program first.')
    await run(['read', { filePath: '/workspace/tide.py' }, numbered(TIDE)])
    await run([
      'edit',
      { filePath: '/workspace/tide.py', oldString: '12.42', newString: '12.4206' },
      'Edited.',
    ])
    await run(['write', { filePath: '/workspace/notes/tide.md', content: '# Next high tide\n' }, 'Written.'])
    await run(['bash', { command: 'python3 tide.py --year 1890' }, 'Error: no tide table before 1900'])
    // This call fails by throwing, while the `bash` call before it returns its error as text. The
    // scene does not catch the error, so the later steps rely on `callTool` to deal with it.
    await agent.callTool('read', { filePath: '/workspace/old-tides.csv' }, () => {
      throw new Error('There is no such file')
    })
    await run(['mcp_0a1b2c3d_ask_harbour_office', { question: 'Is the lift open?' }, 'Yes, until nine.'])
    // The waits are 2100, 2800 and 3500 ms, so the three calls run side by side but end one by
    // one, in the order of the list.
    await Promise.all(AT_ONCE.map((step, index) => run(step, (index + 3) * STEP_MS)))
    await agent.say('The next high tide is at 18:40. Now the skills.')
    for (const step of SKILLS) await run(step)
    await agent.say('That was every tool that I have.')
  },
}

export default steps
