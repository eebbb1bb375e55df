/*
 * Lists the skills found, with their copies, faults and files, and a switch for backing them up.
 * The model joins the store's skills with the view, and each row only lays out what it was given.
 * Including a held-back skill sends all its sources together.
 */
import type { FerylView } from '@tarrowind/shared/app-records/memory-sync.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Switch } from '../../../windows/look/controls/Switch.tsx';
import { Card } from '../../../windows/look/layout/Card.tsx';
import { Group } from '../../../windows/look/layout/Group.tsx';
import { List, Row } from '../../../windows/look/layout/List.tsx';
import { ferylHandlers } from '../actions.ts';
import { ferylSkillsModel, type SkillRowModel } from '../models/skills.ts';
import { ferylStore } from '../sync-state.ts';
import { Badged, Faults, IncludeButton, Lines } from './parts.tsx';

const FERYL_SKILLS_BANNER = 'A backup of your skills. Vextal never installs or runs them.';

export function SkillsCard({ view }: { view: FerylView }) {
  // Both emptyLine and paidLink may be absent, and their parts are then not drawn.
  const { enabled, paidLink, emptyLine, skills } = ferylSkillsModel(ferylStore.skills.value, view);
  const toggle = (
    <Switch
      label="Back up skills"
      checked={enabled}
      busy={ferylStore.busy.value}
      onChange={(skills) => ferylHandlers.setKinds({ skills })}
    />
  );
  // The link to the web is a plain Button, not an ActionButton, so it stays usable while an action
  // runs.
  return (
    <Group title="Skills" actions={toggle}>
      <div class="spread">
        <p class="row-detail">{FERYL_SKILLS_BANNER}</p>
        {paidLink && (
          <Button size="small" icon="globe" onClick={ferylHandlers.openSkillsWeb}>
            {paidLink}
          </Button>
        )}
      </div>
      {emptyLine && <Card class="muted">{emptyLine}</Card>}
      {skills.length > 0 && (
        <List label="Skills">
          {skills.map((skill) => (
            <SkillRow key={skill.key} skill={skill} />
          ))}
        </List>
      )}
    </Group>
  );
}

function SkillRow({ skill }: { skill: SkillRowModel }) {
  // The list of copies is drawn for each skill, but the one for resources only if there are some,
  // since FileList would otherwise show its title above nothing.
  return (
    <Row
      title={<Badged badges={skill.badges}>{skill.name}</Badged>}
      detail={skill.availableLine}
      actions={skill.toInclude && <IncludeButton itemKeys={skill.toInclude} title={skill.name} />}
    >
      <div class="skill-matrix">
        <Badged badges={skill.matrix} />
      </div>
      <FileList title={skill.copiesLine} lines={skill.copies} />
      <Faults texts={skill.issues} />
      {skill.resources.length > 0 && (
        <FileList title="Scripts and files (listed, never stored or run):" lines={skill.resources} />
      )}
    </Row>
  );
}

/**
 * Unlike FoldedLines it shows its lines openly and does not hide itself when there are none.
 */
function FileList({ title, lines }: { title: string; lines: string[] }) {
  return (
    <div class="file-list">
      <p class="caption">{title}</p>
      <Lines lines={lines} />
    </div>
  );
}
