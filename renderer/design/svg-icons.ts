import {
  Car,
  ChartColumn,
  ChevronLeft,
  CircleCheck,
  CircleDollarSign,
  CircleX,
  CreditCard,
  createLucideIcon,
  File,
  Folder,
  Image,
  Info,
  Landmark,
  Lock,
  type LucideIcon,
  Mail,
  MapPin,
  Menu,
  Paperclip,
  RotateCw,
  Search,
  TriangleAlert,
  User,
  X,
} from '@lucide/vue';

type Shape = [tag: 'path' | 'rect' | 'circle', attributes: Record<string, string>];

const draw = (name: string, node: Shape[]): LucideIcon => createLucideIcon({ name, size: 24, node });

const SHEET: Shape[] = [
  ['path', { d: 'M14 3H7a2 2 0 0 0-2 2v14a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V8z' }],
  ['path', { d: 'M14 3v5h5' }],
];

/** The icons by name, in the order in which they are listed. */
export const SVG_ICONS = {
  lock: Lock,
  info: Info,
  warning: TriangleAlert,
  error: CircleX,
  close: X,
  check: CircleCheck,
  folder: Folder,
  chart: ChartColumn,
  search: Search,
  refresh: RotateCw,
  menu: Menu,
  file: File,
  doc: draw('doc', [...SHEET, ['path', { d: 'M9 13h6' }], ['path', { d: 'M9 17h6' }]]),
  pdf: draw('pdf', [...SHEET, ['path', { d: 'M9 13h6' }], ['path', { d: 'M9 17h3' }]]),
  image: Image,
  paperclip: Paperclip,
  idCard: draw('id-card', [
    ['rect', { x: '3', y: '5', width: '18', height: '14', rx: '2' }],
    ['circle', { cx: '8', cy: '12', r: '1.5', fill: 'currentColor', stroke: 'none' }],
    ['path', { d: 'M12 10h6' }],
    ['path', { d: 'M12 14h6' }],
  ]),
  org: draw('org', [
    ['path', { d: 'M3 21h18' }],
    ['path', { d: 'M6 21V5a2 2 0 0 1 2-2h8a2 2 0 0 1 2 2v16' }],
    ['path', { d: 'M10 8h.01M14 8h.01M10 13h.01M14 13h.01' }],
  ]),
  phone: draw('phone', [
    ['rect', { x: '6', y: '2', width: '12', height: '20', rx: '2' }],
    ['path', { d: 'M11 18h2' }],
  ]),
  person: User,
  card: CreditCard,
  location: MapPin,
  email: Mail,
  gov: Landmark,
  car: Car,
  money: CircleDollarSign,
  arrowLeft: ChevronLeft,
} satisfies Record<string, LucideIcon>;

export type SvgIconName = keyof typeof SVG_ICONS;

export const SVG_ICON_NAMES = Object.keys(SVG_ICONS) as SvgIconName[];
