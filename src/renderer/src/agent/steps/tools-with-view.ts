/** The tools whose steps have a component of their own. */
export const TOOLS_WITH_VIEW = [
  'bash',
  'read',
  'write',
  'edit',
  'glob',
  'webfetch',
  'list_example_skills',
  'read_example_skill',
  'init_skill',
  'validate_skill',
  'package_skill',
  'skill',
] as const
