import type { Variables } from '../../../base/processes/processes.ts'

/** Each host can be replaced by a variable, for an installation of one's own. */
const SERVICES = {
  KAVRO_GITHUB_HOST: 'github.com',
  KAVRO_GITLAB_HOST: 'gitlab.com',
  KAVRO_BITBUCKET_HOST: 'bitbucket.org',
  KAVRO_GITEE_HOST: 'gitee.com',
} as const

export function hostOf(variables: Variables, service: keyof typeof SERVICES): string {
  return variables[service] || SERVICES[service]
}

/** The host that tells whether the person's SSH keys are known. */
export function sshTestHost(variables: Variables): string {
  return variables.KAVRO_SSH_TEST_HOST || hostOf(variables, 'KAVRO_GITHUB_HOST')
}

/** The same repository as one reaches it with an SSH key; an address of an unknown host stays as it is. */
export function convertHttpsToSsh(variables: Variables, url: string): string {
  for (const service of Object.keys(SERVICES) as (keyof typeof SERVICES)[]) {
    const host = hostOf(variables, service)
    const [, owner, name] = /^(.+)\/([^/]+?)(?:\.git)?$/.exec(afterStart(url, `https://${host}/`)) ?? []
    if (owner && name) return `git@${host}:${owner}/${name}.git`
  }
  return url
}

function afterStart(text: string, start: string): string {
  return text.startsWith(start) ? text.slice(start.length) : ''
}
