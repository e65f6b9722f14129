import { execFileSync } from 'node:child_process'
import { appendFileSync, mkdirSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { markdown, writeFiles } from './testSkills.ts'

/** A catalogue of skills in a git repository, which git finds under an address that the server accepts. */
export interface TestMarketplace {
  url: string
  /** Adds or changes files, by their paths, and takes out what stands for nothing. */
  publish(files: Record<string, string | null>): void
  publishSkill(name: string, version: string, files?: Record<string, string>): void
  link(path: string, target: string): void
  /** Takes the repository off the network, or puts it back. */
  setReachable(isReachable: boolean): void
}

/** `home` is the home folder of whoever runs git; its settings send the address to a folder beside it. */
export function createTestMarketplace(home: string): TestMarketplace {
  const url = 'https://skills.example.test/team/skills.git'
  const repository = join(home, 'marketplace.git')
  const folder = join(home, 'marketplace')
  mkdirSync(folder, { recursive: true })
  appendFileSync(join(home, '.gitconfig'), `[url "${repository}"]\n\tinsteadOf = ${url}\n`)
  const git = (...args: string[]) => {
    const identity = ['-c', 'user.name=a', '-c', 'user.email=a@example.test']
    execFileSync('git', [...identity, ...args], { cwd: folder, env: { PATH: process.env.PATH, HOME: home } })
  }
  git('init', '--quiet', '--initial-branch=main')
  git('init', '--quiet', '--bare', repository)

  const publish: TestMarketplace['publish'] = (files) => {
    for (const [path, text] of Object.entries(files)) {
      if (text === null) rmSync(join(folder, path), { recursive: true })
      else writeFiles(folder, { [path]: text })
    }
    git('add', '--all')
    git('commit', '--quiet', '--message=next')
    git('push', '--quiet', '--force', repository, 'main')
  }
  return {
    url,
    publish,
    publishSkill(name, version, files = {}) {
      const own = { 'SKILL.md': markdown(`description: ${name} ${version}\nversion: ${version}`), ...files }
      publish(Object.fromEntries(Object.entries(own).map(([path, text]) => [`custom/${name}/${path}`, text])))
    },
    link(path, target) {
      mkdirSync(join(folder, path, '..'), { recursive: true })
      symlinkSync(target, join(folder, path))
      publish({})
    },
    setReachable(isReachable) {
      if (isReachable) renameSync(`${repository}.away`, repository)
      else renameSync(repository, `${repository}.away`)
    },
  }
}
