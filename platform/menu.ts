// The menu bar of macOS belongs to the browser, which offers the editing and window commands there. What only
// the application has, its own pages and its end, stands in a menu of its own at the right of the same bar.
import type { ChildProcess } from 'node:child_process';
import { app } from './app.ts';
import { macScript, startCommand } from './host/system-command.ts';
import type { MenuItem } from './types.ts';

const STATUS_MENU = `function run([text]) {
ObjC.import('Cocoa')
ObjC.import('unistd')
const { pid, title, entries } = JSON.parse(text)
const say = (word) => $.NSFileHandle.fileHandleWithStandardOutput.writeData($(word + '\\n').dataUsingEncoding(4))
ObjC.registerSubclass({
  name: 'MenuTarget',
  methods: { 'choose:': { types: ['void', ['id']], implementation: (item) => say(String(item.tag)) } },
})
const target = $.MenuTarget.alloc.init
const application = $.NSApplication.sharedApplication
application.setActivationPolicy($.NSApplicationActivationPolicyAccessory)
const status = $.NSStatusBar.systemStatusBar.statusItemWithLength(-1)
status.button.title = title
status.menu = $.NSMenu.alloc.init
entries.forEach((label, index) => {
  if (label === null) return status.menu.addItem($.NSMenuItem.separatorItem)
  const item = $.NSMenuItem.alloc.initWithTitleActionKeyEquivalent(label, 'choose:', '')
  item.target = target
  item.tag = index
  status.menu.addItem(item)
})
$.NSTimer.scheduledTimerWithTimeIntervalRepeatsBlock(1, true, () => {
  if ($.getppid() !== pid) application.terminate(null)
})
application.run
}`;

let shown: ChildProcess | undefined;

/** macOS: the application's menu at the top of the screen. Other systems have none. */
export function setApplicationMenu(items: MenuItem[] | null): void {
  shown?.kill();
  shown = undefined;
  const menu = items?.[0];
  if (process.platform !== 'darwin' || !menu?.submenu) return;
  const own = menu.submenu.filter((item) => item.click || item.separator || item.role === 'quit');
  const entries = own.map((item) => (item.separator ? null : (item.label ?? '')));
  shown = startCommand(macScript(STATUS_MENU, { pid: process.pid, title: menu.label, entries }), (line) => {
    const item = own[Number(line)];
    if (item?.role === 'quit') app.quit();
    else item?.click?.();
  });
  shown.unref();
}
