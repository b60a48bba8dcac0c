/** One of the builder's three sections: its blocks, and the menu that adds one. */
import {
  Baby,
  Ban,
  CircleDollarSign,
  CreditCard,
  Flag,
  Mail,
  Scissors,
  Search,
  Siren,
  Tag,
  Target,
  Undo2,
  X,
} from "lucide-react";
import { useState } from "react";
import { createBlock, type RuleBlock, type RuleBlockDef } from "#common/dwp/ruleBlocks.ts";
import { ANY_AMOUNT } from "#common/dwp/ruleYaml.ts";
import {
  AmountField,
  Button,
  Field,
  IconButton,
  Menu,
  MenuItem,
  Popover,
  Select,
  SvgIcon,
  TextField,
} from "#ui/index.ts";
import { IconLabel } from "../../IconLabel.tsx";

/**
 * Keyed by the block type as the tables of triggers, conditions and actions spell it. A type
 * without an entry gets the Tag icon from iconOf, so a new block works before it has an icon here.
 */
const BLOCK_ICONS = new Map([
  ["prompt_topic", Target],
  ["prompt_phrase", Search],
  ["cost_above", CircleDollarSign],
  ["user_age_preset", Baby],
  ["user_plan", CreditCard],
  ["account_type", Tag],
  ["block", Ban],
  ["redirect", Undo2],
  ["redact", Scissors],
  ["notify_email", Mail],
  ["log", Flag],
  ["escalate", Siren],
]);
const iconOf = (blockType: string) => BLOCK_ICONS.get(blockType) ?? Tag;

/** Where the service does less than a block's words promise. */
function findHint({ type, params }: RuleBlock): string | undefined {
  // The first match wins, and the type is asked before the parameters, so a block has one hint at
  // most.
  if (type === "prompt_topic") return "Recognised by English keywords.";
  if (type === "notify_email")
    return "An administrator of your team or this service. Otherwise the mail goes to you.";
  // From here on the chosen value decides, whatever the type of the block. A parameter that is not
  // set yet matches nothing, so the hint appears only once the option is picked.
  if (params.channel === "telegram") return "No rule can write to Telegram, so this action is ignored.";
  // Most accounts have none, and whoever protects a child would count on the rule.
  if (["child", "teen"].includes(params.preset ?? params.account_type ?? ""))
    return "Told by the date of birth given at registration. On an account without one, this rule does nothing until you remove this condition.";
  return params.plan === "pro" ? "No account of this service has this plan." : undefined;
}

/**
 * The definition says which fields to draw, and the block holds what was filled into them.
 */
interface RuleBlockCardProps {
  block: RuleBlock;
  definition: RuleBlockDef;
  /**
   * Takes the whole replacement block, not just the parameter that changed.
   */
  onChange(block: RuleBlock): void;
  onRemove(): void;
}

/**
 * Draws one control per parameter: a select if it has options, otherwise an amount or a text
 * field. The card keeps no state, so a typed character shows up only after it has gone through
 * onChange and come back in the block.
 */
function RuleBlockCard({ block, definition, onChange, onRemove }: RuleBlockCardProps) {
  // Copies the block and its parameters instead of changing them, as both belong to the parent's
  // state. The id is carried over, so React keeps the same card, and the focus in it, while the
  // user types. Amounts stay the text that was typed and are not parsed here.
  const setParam = (key: string, value: string) =>
    onChange({ ...block, params: { ...block.params, [key]: value } });
  return (
    <div className="rules-card">
      <div className="row rules-spread">
        <strong>
          <IconLabel icon={iconOf(definition.type)}>{definition.label}</IconLabel>
        </strong>
        <IconButton icon={X} label={`Remove ${definition.label}`} onClick={onRemove} />
      </div>
      {definition.params.map(({ key, label, placeholder, isAmount, options }) =>
        options ? (
          <Field key={key} label={label} hint={findHint(block)}>
            <Select
              value={block.params[key] ?? ""}
              options={[["", "Select…"], ...options.map((option) => [option, option] as const)]}
              onPick={(value) => setParam(key, value)}
            />
          </Field>
        ) : isAmount ? (
          <AmountField
            key={key}
            label={label}
            placeholder={placeholder}
            range={ANY_AMOUNT}
            value={block.params[key] ?? ""}
            onChange={(typed) => setParam(key, typed)}
          />
        ) : (
          <TextField
            key={key}
            label={label}
            hint={findHint(block)}
            placeholder={placeholder}
            value={block.params[key] ?? ""}
            onChange={({ target }) => setParam(key, target.value)}
          />
        ),
      )}
    </div>
  );
}

export interface BlockSectionProps {
  title: string;
  addLabel: string;
  /**
   * Serves twice: as the menu of what can be added, and to look up the definition of each block
   * that is already there.
   */
  table: readonly RuleBlockDef[];
  blocks: readonly RuleBlock[];
  /**
   * Receives the complete new list after an addition, a change or a removal. The section keeps no
   * copy.
   */
  onChange(blocks: RuleBlock[]): void;
}

export function BlockSection({ title, addLabel, table, blocks, onChange }: BlockSectionProps) {
  const [isAdding, setIsAdding] = useState(false);
  function add(type: string) {
    // The new block goes to the end of a new array. Nothing stops a type from being added twice.
    onChange([...blocks, createBlock(type)]);
    // The popover is controlled by isAdding, so a pick has to close it here.
    setIsAdding(false);
  }
  return (
    <div className="flow">
      <h3 className="heading">{title}</h3>
      {blocks.map((block, at) => {
        // A block whose type is not in the table gets no card but stays in the list. The index
        // still counts it: with a known, an unknown and a known block, the last card has index 2,
        // and removing it leaves the first two untouched.
        const definition = table.find(({ type }) => type === block.type);
        return (
          definition && (
            <RuleBlockCard
              key={block.id}
              block={block}
              definition={definition}
              onChange={(changed) => onChange(blocks.with(at, changed))}
              onRemove={() => onChange(blocks.toSpliced(at, 1))}
            />
          )
        );
      })}
      <Popover
        open={isAdding}
        onOpenChange={setIsAdding}
        label={addLabel}
        trigger={<Button small>+ {addLabel}</Button>}
      >
        <Menu label={addLabel}>
          {table.map(({ type, label }) => (
            <MenuItem
              key={type}
              start={<SvgIcon of={iconOf(type)} small />}
              title={label}
              onPick={() => add(type)}
            />
          ))}
        </Menu>
      </Popover>
    </div>
  );
}
