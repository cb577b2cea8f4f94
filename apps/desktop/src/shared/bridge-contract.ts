import type {
  AccountHqSummary,
  AccountIdentity,
  AnalyticsPreference,
  ControlPlaneStatus,
  PairedDevice,
  PairingCheck,
  PairingStart,
  PhoneApprovalList,
  PhoneApprovalOutcome,
  PhoneOffer,
  RendererErrorReport,
} from "./account.ts";
import type {
  AgentCreateRequest,
  AgentPatch,
  AgentRecord,
  LessonBook,
  MemoryConfig,
  MemoryEntry,
  MemoryInput,
  SkillRecord,
  SkillsConfig,
} from "./agents.ts";
import type { BuildInfo, Leaving, LogPaths, UpdateCheckAnswer, UpdateInfo } from "./app.ts";
import { event, oneWay, request } from "./bridge-kinds.ts";
import type { RelayedClientFrame } from "./chat-commands.ts";
import type {
  AcceptedFrame,
  BrowserSessionFrame,
  BrowserViewServerFrame,
  InputTransitionFrame,
  MobileImage,
  MobileSequencedFrame,
  QuestionCardAnswers,
  QueueTransitionFrame,
  SubagentProgressFrame,
} from "./chat-frames.ts";
import type {
  AccountCommand,
  AccountCommandAnswer,
  ConnectedAccountsSnapshot,
  HeldActionAnswer,
} from "./connected-accounts.ts";
import type {
  ArchiveResult,
  CommandIssue,
  ConnectionIssue,
  ConversationBootstrap,
  ConversationInvalidation,
  ConversationListResult,
  ConversationRef,
  ConversationSummary,
  EditFollowUpRequest,
  EnqueueInputRequest,
  MessagePage,
  MobileEffort,
  SubagentActionResult,
  SubagentEntry,
} from "./conversations.ts";
import type {
  BrowserInstall,
  BrowserProfile,
  BrowserStatus,
  DeploymentStatus,
  GatewayConnectionStatus,
  GatewayRelayInput,
  GatewayRelayTest,
  GatewayStatus,
  HqVersionContext,
  MessageRoutingView,
  OtherHq,
  VpsDeployRequest,
} from "./hq.ts";
import type {
  ChannelConfig,
  ChannelPatch,
  ChannelRecord,
  ConnectorConfig,
  ConnectorRecord,
  ConnectorStatusChange,
  PluginInstallAnswer,
  PluginInstallRequest,
  PluginPatch,
  PluginRecord,
  TelegramBot,
} from "./integrations.ts";
import type {
  ClaudeOAuthFlow,
  ModelCatalog,
  ModelsDebugSnapshot,
  ProviderKeyCheck,
  RuntimePlugins,
  SignInResult,
} from "./models.ts";
import type { DesktopSettings, Drafts, KeptDrafts, PageSettingsPatch } from "./settings.ts";
import type {
  HqCreated,
  HqCreateProgress,
  RecoveryProgress,
  RecoveryResult,
  SetupFacts,
  SetupStatus,
} from "./setup.ts";
import type { ShortcutCommand } from "./shortcuts.ts";
import type {
  AutonomyPatch,
  AutonomyStatus,
  GoalCommand,
  GoalCommandAnswer,
  GoalRecord,
  GoalSnapshot,
  NeedsYouItem,
  RoutinePatch,
  RoutineRecord,
  RoutineRequest,
  RoutineRun,
  ThreadAction,
  ThreadDetail,
  ThreadPage,
  ThreadRecord,
} from "./work.ts";

/**
 * Everything a page can ask of the main process, each method once: its channel, its kind, its
 * arguments and its answer. Nothing else names a channel.
 */
export const bridge = {
  // The application and the desktop around it
  getVersion: request<[], string>("app:getVersion"),
  getBuildInfo: request<[], BuildInfo>("app:getBuildInfo"),
  openExternal: request<[url: string], void>("openExternal"),
  openPath: request<[path: string], void>("openPath"),
  dialogOpenDirectory: request<[], string | null>("dialog:openDirectory"),

  // Agents
  agentsList: request<[], AgentRecord[]>("agents:list"),
  agentsGet: request<[id: string], AgentRecord>("agents:get"),
  agentsCreate: request<[config: AgentCreateRequest], AgentRecord>("agents:create"),
  agentsUpdate: request<[id: string, patch: AgentPatch], AgentRecord>("agents:update"),
  agentsRemove: request<[id: string], void>("agents:remove"),
  agentsDisable: request<[id: string], void>("agents:disable"),
  agentsEnable: request<[id: string], void>("agents:enable"),

  // Work that agents do on their own; null means "not on this HQ"
  needsYouList: request<[], { items: readonly NeedsYouItem[] } | null>("needsYou:list"),
  autonomyGet: request<[agentId: string], AutonomyStatus | null>("autonomy:get"),
  autonomyPatch: request<[agentId: string, patch: AutonomyPatch], AutonomyStatus>("autonomy:patch"),
  threadsList: request<[agentId: string, cursor?: string], ThreadPage | null>("threads:list"),
  threadGet: request<[threadId: string], ThreadDetail | null>("threads:get"),
  threadAction: request<[threadId: string, action: ThreadAction], ThreadRecord>("threads:action"),
  goalGet: request<[conversationId: string], GoalSnapshot | null>("goals:get"),
  goalCommand: request<[conversationId: string, request: GoalCommand], GoalCommandAnswer>(
    "goals:command",
  ),
  goalsList: request<[agentId: string], { items: readonly GoalRecord[] } | null>("goals:list"),
  routinesList: request<[agentId: string], { items: readonly RoutineRecord[] } | null>(
    "routines:list",
  ),
  routineCreate: request<[agentId: string, request: RoutineRequest], RoutineRecord>(
    "routines:create",
  ),
  routinePatch: request<[routineId: string, patch: RoutinePatch], RoutineRecord>("routines:patch"),
  routineDelete: request<[routineId: string], void>("routines:delete"),
  routineRun: request<[routineId: string], RoutineRun>("routines:run"),

  // Connected accounts
  connectedAccountsGet: request<[], ConnectedAccountsSnapshot | null>("connectedAccounts:get"),
  connectedAccountsCommand: request<[request: AccountCommand], AccountCommandAnswer>(
    "connectedAccounts:command",
  ),
  connectedAccountsAction: request<[actionId: string], HeldActionAnswer>(
    "connectedAccounts:action",
  ),

  // Pairing and phones
  pairingGetInfo: request<[], PairingStart>("pairing:getInfo"),
  pairingClaim: request<[pairingId: string], PairingCheck>("pairing:claim"),
  signersActiveCount: request<[], number>("signers:activeCount"),
  phoneOfferCreate: request<[], PhoneOffer | null>("phone:offerCreate"),
  phoneOfferCancel: request<[offerId: string], void>("phone:offerCancel"),
  phoneApprovalsList: request<[], PhoneApprovalList | null>("phone:approvalsList"),
  phoneApprovalConfirm: request<[approvalId: string], PhoneApprovalOutcome>(
    "phone:approvalConfirm",
  ),
  onPhoneOfferClosed: event<[offerId: string]>("phone:offerClosed"),

  // Messaging channels
  channelsList: request<[], ChannelRecord[]>("channels:list"),
  channelsGet: request<[name: string], ChannelRecord>("channels:get"),
  channelsCreate: request<[config: ChannelConfig], void>("channels:create"),
  channelsUpdate: request<[name: string, patch: ChannelPatch], void>("channels:update"),
  channelsRemove: request<[name: string], void>("channels:remove"),
  channelsVerifyTelegramToken: request<[token: string], TelegramBot>(
    "channels:verifyTelegramToken",
  ),

  // Credentials and sign-ins to AI providers
  credentialsSet: request<[key: string, value: string], void>("credentials:set"),
  credentialsList: request<[], string[]>("credentials:list"),
  credentialsRemove: request<[key: string], void>("credentials:remove"),
  credentialsKeyCheck: request<[provider: string, name: string], ProviderKeyCheck>(
    "credentials:keyCheck",
  ),
  credentialsCheckKey: request<[provider: string, name: string], ProviderKeyCheck>(
    "credentials:checkKey",
  ),
  codexStartOAuth: request<[keyName: string], SignInResult>("codex:startOAuth"),
  codexRefreshToken: request<[keyName: string], SignInResult>("codex:refreshToken"),
  codexCancelOAuth: request<[], void>("codex:cancelOAuth"),
  openrouterStartOAuth: request<[keyName: string], SignInResult>("openrouter:startOAuth"),
  openrouterCancelOAuth: request<[], void>("openrouter:cancelOAuth"),
  claudePrepareOAuth: request<[], ClaudeOAuthFlow>("claude:prepareOAuth"),
  claudeCompleteOAuth: request<
    [keyName: string, code: string, state: string, verifier: string],
    SignInResult
  >("claude:completeOAuth"),

  // Chat
  chatCreateConversation: request<[agentId: string, requestId: string], ConversationSummary>(
    "chat:createConversation",
  ),
  chatListConversations: request<[cursor?: string, agentId?: string], ConversationListResult>(
    "chat:listConversations",
  ),
  chatGetConversation: request<[conversation: ConversationRef], ConversationSummary | null>(
    "chat:getConversation",
  ),
  chatGetInitialState: request<[conversation: ConversationRef], ConversationBootstrap>(
    "chat:getInitialState",
  ),
  chatGetOlderMessages: request<
    [conversation: ConversationRef, before: string, limit?: number],
    MessagePage
  >("chat:getOlderMessages"),
  chatSend: request<
    [
      conversation: ConversationRef,
      turnId: string,
      text: string,
      images?: readonly MobileImage[],
      questionAnswers?: QuestionCardAnswers,
      retryOf?: string,
    ],
    AcceptedFrame
  >("chat:sendMessage"),
  /** A message that the user has taken back: if it hasn't left yet, it never does. */
  chatWithdraw: oneWay<[commandId: string]>("chat:withdraw"),
  chatRenameConversation: request<
    [conversation: ConversationRef, revision: number, title: string],
    ConversationSummary
  >("chat:renameConversation"),
  chatSetConversationEffort: request<
    [conversation: ConversationRef, revision: number, effort: MobileEffort | null],
    ConversationSummary
  >("chat:setConversationEffort"),
  chatDeleteConversation: request<[conversation: ConversationRef, revision: number], void>(
    "chat:deleteConversation",
  ),
  chatArchiveConversation: request<[conversation: ConversationRef], ArchiveResult>(
    "chat:archiveConversation",
  ),
  chatRestoreConversation: request<[conversation: ConversationRef], ArchiveResult>(
    "chat:restoreConversation",
  ),
  chatSubscribeConversation: request<[conversation: ConversationRef, sinceSeq: number], void>(
    "chat:subscribeConversation",
  ),
  chatUnsubscribeConversation: request<[conversation: ConversationRef], void>(
    "chat:unsubscribeConversation",
  ),
  chatEnqueueInput: request<
    [conversation: ConversationRef, request: EnqueueInputRequest],
    InputTransitionFrame
  >("chat:enqueueInput"),
  chatEditFollowUp: request<
    [conversation: ConversationRef, request: EditFollowUpRequest],
    InputTransitionFrame
  >("chat:editFollowUp"),
  chatRemoveFollowUp: request<
    [conversation: ConversationRef, commandId: string, inputId: string, expectedRevision: number],
    InputTransitionFrame
  >("chat:removeFollowUp"),
  chatResumeFollowUps: request<
    [conversation: ConversationRef, commandId: string, expectedQueueRevision: number],
    QueueTransitionFrame
  >("chat:resumeFollowUps"),
  chatCancel:
    oneWay<[conversation: ConversationRef, turnId: string, localDispatchToken: string]>(
      "chat:cancel",
    ),
  chatCancelStep: oneWay<[conversation: ConversationRef, turnId: string]>("chat:cancel-step"),
  chatAnswerQuestion:
    oneWay<
      [
        conversation: ConversationRef,
        turnId: string,
        questionId: string,
        answer: string,
        localDispatchToken: string,
      ]
    >("chat:answer-question"),
  onChatFrame: event<[frame: MobileSequencedFrame]>("chat:frame"),
  onChatBrowserSession: event<[frame: BrowserSessionFrame]>("chat:browserSession"),
  onChatSubagentProgress: event<[frame: SubagentProgressFrame]>("chat:subagentProgress"),
  onChatCommandError: event<[issue: CommandIssue]>("chat:commandError"),
  onChatConnectionError: event<[issue: ConnectionIssue]>("chat:connectionError"),
  /** Another HQ has become the active one. */
  onHqSwitched: event<[]>("gateway:switched"),
  onChatReconnectNow: event<[]>("chat:reconnectNow"),
  onChatConversationInvalidated: event<[invalidation: ConversationInvalidation]>(
    "chat:conversationInvalidated",
  ),

  // Sub-agents
  subagentsList: request<[conversationId: string], readonly SubagentEntry[]>("subagents:list"),
  subagentStop: request<[subagentId: string], SubagentActionResult>("subagents:stop"),
  subagentResume: request<
    [subagentId: string, message: string, requestId?: string],
    SubagentActionResult
  >("subagents:resume"),
  conversationMessages: request<[conversationId: string, before?: string], MessagePage>(
    "conversations:messages",
  ),

  // The live view of an agent's browser
  browserViewStart: request<
    [conversation: ConversationRef, viewerId: string, maxWidth?: number],
    void
  >("browser-view:start"),
  browserViewSend: oneWay<[frame: RelayedClientFrame]>("browser-view:send"),
  browserViewStop: request<[], void>("browser-view:stop"),
  onBrowserViewFrame: event<[frame: BrowserViewServerFrame]>("browser-view:frame"),

  // The account's session, which lives in the page
  onAccountTokenRequest: event<[id: string]>("account:token-request"),
  accountTokenResponse: request<[id: string, token: string | null], void>("account:tokenResponse"),
  accountSignedIn: request<[email: string, fresh: boolean, identity: AccountIdentity], void>(
    "account:signedIn",
  ),
  accountSignedOut: request<[], void>("account:signedOut"),
  accountTokenChanged: request<[identity: AccountIdentity], void>("account:tokenChanged"),
  /** True when a locked keychain has kept back an earlier sign-in, which can be read by now. */
  accountKeychainOpened: request<[isSignedIn: boolean], boolean>("account:keychainOpened"),

  // Skills and memory
  skillsList: request<[agentId: string], SkillRecord[]>("skills:list"),
  skillsLessons: request<[agentId: string, skillName: string], LessonBook | null>("skills:lessons"),
  skillsRetireLesson: request<[agentId: string, skillName: string, lessonId: string], LessonBook>(
    "skills:retireLesson",
  ),
  skillsGet: request<[agentId: string, skillName: string], SkillRecord | null>("skills:get"),
  skillsUpdateContent: request<[agentId: string, skillName: string, content: string], void>(
    "skills:updateContent",
  ),
  skillsCreate: request<
    [agentId: string, name: string, description: string, content: string],
    unknown
  >("skills:create"),
  skillsGetConfig: request<[agentId: string], SkillsConfig>("skills:getConfig"),
  skillsUpdateConfig: request<[agentId: string, config: SkillsConfig], SkillsConfig>(
    "skills:updateConfig",
  ),
  skillsInstall: request<[agentId: string, source: string, name?: string], unknown>(
    "skills:install",
  ),
  skillsRemove: request<[agentId: string, skillName: string], void>("skills:remove"),
  memoryList: request<[agentId: string], MemoryEntry[]>("memory:list"),
  memoryGet: request<[agentId: string, name: string], MemoryEntry | null>("memory:get"),
  memoryPut: request<[agentId: string, name: string, input: MemoryInput], void>("memory:put"),
  memoryRemove: request<[agentId: string, name: string], void>("memory:remove"),
  memoryGetConfig: request<[agentId: string], MemoryConfig>("memory:getConfig"),
  memoryUpdateConfig: request<[agentId: string, patch: Partial<MemoryConfig>], MemoryConfig>(
    "memory:updateConfig",
  ),

  // The browser that agents use
  browserStatus: request<[opts?: { refresh?: boolean }], BrowserStatus>("browser:status"),
  browserInstall: request<[], BrowserInstall>("browser:install"),
  browserProfilesList: request<[agentId: string], readonly BrowserProfile[]>(
    "browser:profiles:list",
  ),
  browserProfilesDelete: request<[agentId: string, name: string], void>("browser:profiles:delete"),

  // Message routing and voice input
  messageRoutingGetConfig: request<[], MessageRoutingView>("messageRouting:getConfig"),
  messageRoutingSetMode: request<[mode: "auto" | "ask"], MessageRoutingView>(
    "messageRouting:setMode",
  ),
  speechGetLanguage: request<[], string | null>("speech:getLanguage"),
  speechSetLanguage: request<[language: string | null], string | null>("speech:setLanguage"),

  // Settings, the hosted account and this HQ's place in it
  settingsGet: request<[], DesktopSettings>("settings:get"),
  settingsSet: request<[patch: PageSettingsPatch], void>("settings:set"),
  draftsRead: request<[], KeptDrafts>("drafts:read"),
  /** Only the active HQ's name, for a page that has read the drafts: it needn't wait for the disk. */
  draftsHq: request<[], string>("drafts:hq"),
  /** A draft that is null goes. */
  draftsWrite: oneWay<[changes: Drafts]>("drafts:write"),
  controlPlaneStatus: request<[], ControlPlaneStatus>("controlPlane:status"),
  controlPlaneSignIn: request<[], void>("controlPlane:signIn"),
  controlPlaneSignOut: request<[], void>("controlPlane:signOut"),
  /** The id of this computer's HQ, which needs no account. */
  hqId: request<[], string>("hq:id"),
  hqLabel: request<[], string>("hq:label"),
  hqRename: request<[displayName: string], void>("hq:rename"),
  hqReset: request<[], boolean>("hq:reset"),
  hqUseNewHq: request<[], void>("hq:useNewHq"),
  /** Goes to the HQ that the account has on this computer, if any; the application then begins anew. */
  hqReturn: request<[], boolean>("hq:return"),
  /** What the user can change to without typing anything. */
  hqOthers: request<[], OtherHq[]>("hq:others"),
  /** The HQs that work on here, though another one is in use. */
  hqOthersRunning: request<[], OtherHq[]>("hq:othersRunning"),
  /** Null when a later choice overtook it, and when the application begins anew with that HQ. */
  hqUseOther: request<[id: string], GatewayConnectionStatus | null>("hq:useOther"),
  hqStopOther: request<[id: string], void>("hq:stopOther"),
  devicesList: request<[], PairedDevice[]>("devices:list"),
  devicesRevoke: request<[deviceId: string], void>("devices:revoke"),

  // Usage data and error reports
  analyticsTrack: request<[event: string, props?: Record<string, unknown>], void>(
    "analytics:track",
  ),
  analyticsFlags: request<[], Record<string, unknown>>("analytics:flags"),
  analyticsGetPreference: request<[], AnalyticsPreference>("analytics:getPreference"),
  analyticsSetEnabled: request<[enabled: boolean], boolean>("analytics:setEnabled"),
  reportError: request<[report: RendererErrorReport], void>("errors:report"),

  // Models
  modelsList: request<[], ModelCatalog>("models:list"),
  modelsRefresh: request<[], ModelCatalog>("models:refresh"),
  modelsDebug: request<[], ModelsDebugSnapshot>("models:debug"),

  // Connectors
  mcpListConnectors: request<[], ConnectorRecord[]>("mcp:listConnectors"),
  mcpGetConnector: request<[name: string], ConnectorRecord>("mcp:getConnector"),
  mcpAddConnector: request<[config: ConnectorConfig], ConnectorRecord>("mcp:addConnector"),
  mcpRemoveConnector: request<[name: string], void>("mcp:removeConnector"),
  mcpReconnectConnector: request<[name: string], ConnectorRecord>("mcp:reconnectConnector"),
  mcpGetAllowlist: request<[], string[]>("mcp:getAllowlist"),
  mcpSetAllowlist: request<[patterns: string[]], void>("mcp:setAllowlist"),
  mcpReauthorize: request<[name: string], ConnectorRecord>("mcp:reauthorize"),
  mcpCancelAuthorization: request<[name: string], unknown>("mcp:cancelAuthorization"),
  onMcpStatusChanged: event<[change: ConnectorStatusChange]>("mcp:statusChanged"),

  plugins: {
    list: request<[], readonly PluginRecord[]>("plugins:list"),
    setState: request<[name: string, patch: PluginPatch], PluginRecord>("plugins:setState"),
    install: request<[req: PluginInstallRequest], PluginInstallAnswer>("plugins:install"),
    remove: request<[name: string], unknown>("plugins:remove"),
    reload: request<[], unknown>("plugins:reload"),
    runtime: request<[], RuntimePlugins>("plugins:runtime"),
  },

  // The HQ's status and the connection to it
  gatewayGetStatus: request<[], GatewayStatus>("gateway:getStatus"),
  /** Of the active HQ, as the tray calls it too. */
  gatewayName: request<[], string>("gateway:name"),
  /** Why the local HQ is no longer started by itself; null while it is or may be. */
  gatewayGivenUpFor: request<[], string | null>("gateway:givenUpFor"),
  gatewayGetHqVersion: request<[], HqVersionContext>("gateway:hqVersion"),
  gatewayRestart: request<[expectedHqId: string], void>("gateway:restart"),
  gatewayOnStatus: event<[status: GatewayStatus]>("gateway:status"),
  gatewayConnectionGet: request<[], GatewayConnectionStatus>("gatewayConnection:get"),
  /** Like the other choices of an HQ, null when a later one overtook it: then it changed nothing. */
  gatewayConnectionUseLocal: request<[], GatewayConnectionStatus | null>(
    "gatewayConnection:useLocal",
  ),
  /** The user takes back the choice that is under way. */
  gatewayConnectionKeep: request<[], void>("gatewayConnection:keep"),
  gatewayConnectionTest: request<[input: GatewayRelayInput], GatewayRelayTest>(
    "gatewayConnection:test",
  ),
  gatewayConnectionSaveRelay: request<[input: GatewayRelayInput], GatewayConnectionStatus | null>(
    "gatewayConnection:saveRelay",
  ),
  /** Ends when the new HQ can be used, and leaves the old one in use. */
  gatewayDeployVps: request<[input: VpsDeployRequest], void>("gateway:deployVps"),
  /** For a page that begins anew. An interrupted deployment is told once. */
  gatewayDeployment: request<[], DeploymentStatus | null>("gateway:deployment"),
  /** Ends as the last deployment does. */
  gatewayDeploymentEnd: request<[], void>("gateway:deploymentEnd"),
  gatewayUseDeployed: request<[], GatewayConnectionStatus | null>("gateway:useDeployed"),
  onGatewayEvent: event<[eventType: string, data: string]>("gateway:event"),
  /** The HQ's events are heard from now on; those before were not. */
  onGatewayEventsOpened: event<[]>("gateway:eventsOpened"),

  // Set-up, HQ creation and secure storage
  setupStatus: request<[], SetupStatus>("setup:status"),
  onSetupChanged: event<[]>("setup:changed"),
  setupFacts: request<[opts?: { afterHq?: boolean }], SetupFacts>("setup:facts"),
  setupCompleteLater: request<[], void>("setup:completeLater"),
  setupEnsureGateway: request<[], void>("setup:ensureGateway"),
  secretStoreRecover: request<[], RecoveryResult>("secretStore:recover"),
  onSecretStoreProgress: event<[progress: RecoveryProgress]>("secretStore:progress"),
  hqKeychainItemExists: request<[account?: string], boolean>("hq:keychainItemExists"),
  hqAccountGateways: request<[options?: { strict?: boolean }], AccountHqSummary[] | null>(
    "hq:accountGateways",
  ),
  hqRemoveFromAccount: request<[gatewayId: string], boolean>("hq:removeFromAccount"),
  hqRemovedFromAccount: request<[], boolean>("hq:removedFromAccount"),
  hqCreate: request<[], HqCreated>("hq:create"),
  onHqCreateProgress: event<[progress: HqCreateProgress]>("hq:create-progress"),

  // The application's life
  appQuit: request<[], void>("app:quit"),
  appHideToTray: request<[], void>("app:hideToTray"),
  appQuitWithHq: request<[opts?: { remember?: boolean }], void>("app:quitWithHq"),
  appSetCloseSheetSeen: request<[seen: boolean], void>("app:closeSheetSeen"),
  appCloseAck: oneWay<[]>("app:close-ack"),
  /** Once that time has passed, the window has gone to the tray without an answer. */
  onCloseRequested: event<[until: number, leaving: Leaving]>("app:close-requested"),
  onHqStopping: event<[]>("app:hq-stopping"),

  // Logs
  logsRead: request<[source: "km" | "gateway", tailLines?: number], string>("logs:read"),
  logsPaths: request<[], LogPaths>("logs:paths"),
  logsReveal: request<[which: "km" | "gateway"], void>("logs:reveal"),

  // Linking a WhatsApp account
  whatsappStartPairing: request<[appId: string], void>("whatsapp:startPairing"),
  whatsappOnQr: event<[appId: string, qrDataUrl: string]>("whatsapp:qr"),
  whatsappOnLinked: event<[appId: string]>("whatsapp:linked"),
  whatsappOnError: event<[appId: string, message: string]>("whatsapp:error"),

  // Updates
  updateCheck: request<[], UpdateCheckAnswer>("update:check"),
  updateReadyVersion: request<[], string | null>("update:readyVersion"),
  updateRestart: request<[], boolean>("update:restart"),
  onUpdateDownloaded: event<[info: UpdateInfo]>("update:downloaded"),
  onUpdateAvailable: event<[info: UpdateInfo]>("update:available"),
  onUpdateFailed: event<[]>("update:failed"),

  // The notice that phones must pair again
  chatTokenNotice: request<[], boolean>("hq:chatTokenNotice"),
  dismissChatTokenNotice: request<[], void>("hq:dismissChatTokenNotice"),
  onChatTokenRotated: event<[]>("hq:chatTokenRotated"),

  // The companion window and keyboard commands
  companionSetVisible: request<[visible: boolean], void>("companion:setVisible"),
  companionPublishPet: oneWay<[selection: string]>("companion:pet"),
  companionHide: oneWay<[]>("companion:hide"),
  onCompanionReplayRequest: event<[]>("companion:replay"),
  onCompanionPet: event<[selection: unknown]>("companion:pet"),
  onCompanionCommand: event<[command: "show" | "hide"]>("companion:command"),
  onShortcutCommand: event<[command: ShortcutCommand]>("shortcut:command"),
} as const;

/** All that the companion window's page gets. */
export const companionBridge = {
  onCompanionPet: bridge.onCompanionPet,
  companionHide: bridge.companionHide,
} as const;
