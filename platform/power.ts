import type { ChildProcess } from 'node:child_process';
import type { Socket } from 'node:net';
import { Emitter } from './emitter.ts';
import { macScript, powerShell, type SystemCommand, startCommand } from './host/system-command.ts';
import type { PowerEvents, Unsubscribe } from './types.ts';

// Each watcher prints a word for each event, and ends by itself when our process has.
const WINDOWS_WATCH = `Register-ObjectEvent ([Microsoft.Win32.SystemEvents]) PowerModeChanged -SourceIdentifier power
Register-ObjectEvent ([Microsoft.Win32.SystemEvents]) SessionSwitch -SourceIdentifier session
while (Get-Process -Id $request.pid -ErrorAction SilentlyContinue) {
  $event = Wait-Event -Timeout 5
  if (-not $event) { continue }
  $mode = if ($event.SourceIdentifier -eq 'power') { $event.SourceEventArgs.Mode } else { $event.SourceEventArgs.Reason }
  [Console]::Out.WriteLine($mode)
  Remove-Event -EventIdentifier $event.EventIdentifier
}`;

const MAC_WATCH = `function run([text]) {
ObjC.import('Cocoa')
ObjC.import('unistd')
const { pid } = JSON.parse(text)
const say = (word) => $.NSFileHandle.fileHandleWithStandardOutput.writeData($(word + '\\n').dataUsingEncoding(4))
const listen = (center, name, word) => center.addObserverForNameObjectQueueUsingBlock(name, $(), $(), () => say(word))
const workspace = $.NSWorkspace.sharedWorkspace.notificationCenter
listen(workspace, 'NSWorkspaceWillSleepNotification', 'Suspend')
listen(workspace, 'NSWorkspaceDidWakeNotification', 'Resume')
const session = $.NSDistributedNotificationCenter.defaultCenter
listen(session, 'com.apple.screenIsLocked', 'SessionLock')
listen(session, 'com.apple.screenIsUnlocked', 'SessionUnlock')
while ($.getppid() === pid) $.NSRunLoop.currentRunLoop.runUntilDate($.NSDate.dateWithTimeIntervalSinceNow(1))
}`;

// The system must not suspend (1), from now on until told otherwise (0x80000000).
const WINDOWS_BLOCK = `Add-Type -Namespace Power -Name Request -MemberDefinition '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);'
[void][Power.Request]::SetThreadExecutionState([uint32]"0x80000001")
Wait-Process -Id $request.pid`;

const LINUX_WATCH = 'gdbus monitor --system --dest org.freedesktop.login1 & cat > /dev/null; kill $!';

// GNOME and KDE lock by themselves, on a key or when idle, and only set the session's hint then.
const EVENT_WORDS: [pattern: RegExp, event: keyof PowerEvents][] = [
  [/^Suspend$|PrepareForSleep \(true/, 'suspend'],
  [/^Resume$|PrepareForSleep \(false/, 'resume'],
  [/^SessionLock$|Session\.Lock \(|'LockedHint': <true>/, 'lock-screen'],
  [/^SessionUnlock$|Session\.Unlock \(|'LockedHint': <false>/, 'unlock-screen'],
];

export function powerEvent(line: string): keyof PowerEvents | undefined {
  return EVENT_WORDS.find(([pattern]) => pattern.test(line))?.[1];
}

class PowerMonitor extends Emitter<PowerEvents> {
  #watcher: ChildProcess | undefined;

  /** The system is watched from the first listener on. */
  override on<Name extends keyof PowerEvents>(
    name: Name,
    listener: (...values: PowerEvents[Name]) => void,
  ): Unsubscribe {
    this.#watcher ??= inBackground(
      startCommand(watchCommand(), (line) => {
        const event = powerEvent(line);
        if (event) this.emit(event);
      }),
    );
    return super.on(name, listener);
  }
}

/** Sleep and lock events of the system. */
export const powerMonitor = new PowerMonitor();

const blockers = new Map<number, ChildProcess>();
let lastBlocker = 0;

/** Keeps the system from suspending the application while at least one blocker runs. */
export const powerSaveBlocker = {
  start(_kind: 'prevent-app-suspension'): number {
    const id = ++lastBlocker;
    blockers.set(id, inBackground(startCommand(blockCommand(), () => undefined)));
    return id;
  },
  stop(id: number): void {
    blockers.get(id)?.kill();
    blockers.delete(id);
  },
};

/** Keeps our process from waiting for its watcher. */
function inBackground(child: ChildProcess): ChildProcess {
  child.unref();
  for (const stream of [child.stdin, child.stdout]) (stream as Socket | null)?.unref();
  return child;
}

function watchCommand(): SystemCommand {
  if (process.platform === 'win32') return powerShell(WINDOWS_WATCH, { pid: process.pid });
  if (process.platform === 'darwin') return macScript(MAC_WATCH, { pid: process.pid });
  return { file: '/bin/sh', args: ['-c', LINUX_WATCH] };
}

function blockCommand(): SystemCommand {
  if (process.platform === 'win32') return powerShell(WINDOWS_BLOCK, { pid: process.pid });
  if (process.platform === 'darwin')
    return { file: '/usr/bin/caffeinate', args: ['-i', '-w', String(process.pid)] };
  // The lock lasts as long as the command, and that as long as its input stays open.
  const reason = ['--what=sleep:idle', '--who=Tavrin', '--why=A document is being processed'];
  return { file: 'systemd-inhibit', args: [...reason, 'cat'] };
}
