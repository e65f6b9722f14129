/*
 * Puts the parts that keep file identities together into the one object that callers work with.
 * The storage parts come first and share one database; registration, contents, signing and
 * description are then built on top, each handed the parts made before it. The order of
 * construction is therefore the order of dependence. What callers see is a narrow choice: much of
 * the reading and writing stays inside, reachable only through the parts that use it.
 */
import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import { createFileBlobs, type FileBlobs } from './blobs/fileBlobs.ts'
import {
  createPersistFileCitations,
  type FileCitationsNeeds,
  type PersistFileCitations,
} from './citations/fileCitations.ts'
import {
  createFileVersionBytes,
  type FileVersionBytes,
  type VersionBytesNeeds,
} from './contents/versionBytes.ts'
import { createFileRefs, type FileRefs, type FileRefsNeeds } from './describing/fileRefs.ts'
import { createFileViews, type FileViewNeeds, type FileViews } from './describing/fileView.ts'
import {
  createFollowChanges,
  type FollowChanges,
  type FollowChangesNeeds,
} from './registration/followChanges.ts'
import { createNamedFiles, type NamedFiles, type NamedFilesNeeds } from './registration/namedFiles.ts'
import { createFileRegistration, type FileRegistrationNeeds } from './registration/registerFile.ts'
import { whyNotRegistrable } from './registration/registrable.ts'
import { createRenames, type Renames, type RenamesNeeds } from './registration/renames.ts'
import { createRunFiles, type RunFiles, type RunFilesNeeds } from './registration/runFiles.ts'
import { createFileVersionRoutes, type FileVersionRoutesNeeds } from './routes.ts'
import {
  createFinalizations,
  type Finalizations,
  type FinalizationsNeeds,
  isFileVisibleToOrg,
} from './signing/finalizations.ts'
import { createSentFacts, type SentFacts, type SentFactsNeeds } from './signing/sentFacts.ts'
import { createFileReads, type FileReads } from './store/fileReads.ts'
import { createFileReferences } from './store/fileReferences.ts'
import { createFilesDatabase, type FilesDatabase, type FilesDatabaseNeeds } from './store/filesDatabase.ts'
import { createFileWrites } from './store/fileWrites.ts'

export type { PreparedFinalization } from './signing/finalizations.ts'
export type { FileObject } from './store/fileRecords.ts'

/**
 * One object serves every part: the same `needs` goes to each factory, which sees only its own
 * slice by type. A key that two parts ask for has to satisfy both.
 */
export type VersionsNeeds = FilesDatabaseNeeds &
  VersionBytesNeeds &
  FileRegistrationNeeds &
  RenamesNeeds &
  RunFilesNeeds &
  NamedFilesNeeds &
  FollowChangesNeeds &
  FinalizationsNeeds &
  SentFactsNeeds &
  FileRefsNeeds &
  FileViewNeeds &
  FileCitationsNeeds &
  FileVersionRoutesNeeds

/**
 * The identities of files: each has a history of versions, known by their contents, which people sign, replies
 * cite and mails carry. A file gets one only when something names it.
 */
export interface Versions
  extends FileBlobs,
    Pick<FilesDatabase, 'hasRegisteredFiles'>,
    Pick<FileReads, 'findFileByPath' | 'getFileObject'>,
    Pick<FileVersionBytes, 'persistUnstoredVersionsBeforeRotation'>,
    RunFiles,
    NamedFiles,
    FollowChanges,
    Pick<Renames, 'findFileByNewName'>,
    Pick<Finalizations, 'prepareFinalize' | 'buildFinalizeSummaryLine' | 'commitFinalize'>,
    Pick<SentFacts, 'recordFileSent'>,
    Pick<FileRefs, 'resolveFileRefSummaries'>,
    Pick<FileViews, 'describeFileForReceipt'> {
  /**
   * Bound to the parts here, unlike the two below, which are handed on as imported and need no
   * database.
   */
  persistFileCitations: PersistFileCitations
  whyNotRegistrable: typeof whyNotRegistrable
  isFileVisibleToOrg: typeof isFileVisibleToOrg
  /**
   * Does nothing until it is registered on a Fastify instance.
   */
  routes: FastifyPluginAsync
}

/**
 * Call it once per environment: besides building the parts it adds a listener to `env.departures`,
 * and a second call would add another, over a database object of its own.
 */
export function createVersions(env: Environment, needs: VersionsNeeds): Versions {
  const blobs = createFileBlobs(env)
  const database = createFilesDatabase(needs)
  const reads = createFileReads(database)
  const writes = createFileWrites(database, reads)
  const references = createFileReferences(database)
  // The project name serves as the workspace id. Without this a new workspace of the same name
  // would inherit the histories of the old one.
  env.departures.workspace.add(({ projectName }) => writes.forgetWorkspaceFiles(projectName))
  // Made before registration, which takes it as a part.
  const renames = createRenames(needs, { reads, writes })
  const registration = createFileRegistration(env, needs, { database, reads, writes, renames })
  const store = { database, blobs, reads, writes, references, registration, renames }
  const contents = createFileVersionBytes(env, needs, store)
  const finalizations = createFinalizations(needs, { reads, registration, contents })
  const sentFacts = createSentFacts(env, needs, store)
  // Refs and views aren't in here, as they are built from it; the routes get them added.
  const parts = { ...store, contents, finalizations, sentFacts }
  const refs = createFileRefs(needs, parts)
  const views = createFileViews(needs, parts)
  // Functions are taken off their objects here, so they have to work without `this`. Names listed
  // after the spreads win if a spread brings the same one.
  return {
    ...blobs,
    ...createRunFiles(env, needs, parts),
    ...createNamedFiles(env, needs, parts),
    ...createFollowChanges(env, needs, parts),
    findFileByNewName: renames.findFileByNewName,
    whyNotRegistrable,
    isFileVisibleToOrg,
    hasRegisteredFiles: database.hasRegisteredFiles,
    findFileByPath: reads.findFileByPath,
    getFileObject: reads.getFileObject,
    persistUnstoredVersionsBeforeRotation: contents.persistUnstoredVersionsBeforeRotation,
    persistFileCitations: createPersistFileCitations(env, needs, parts),
    prepareFinalize: finalizations.prepareFinalize,
    buildFinalizeSummaryLine: finalizations.buildFinalizeSummaryLine,
    commitFinalize: finalizations.commitFinalize,
    recordFileSent: sentFacts.recordFileSent,
    resolveFileRefSummaries: refs.resolveFileRefSummaries,
    describeFileForReceipt: views.describeFileForReceipt,
    routes: createFileVersionRoutes(env, needs, { ...parts, refs, views }),
  }
}
