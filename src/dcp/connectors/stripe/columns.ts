/** The columns of Stripe's sources. An id that Stripe has expanded into an object becomes null. */
import { type CellType, described, flag, integer, json, text } from "../frame/columns.ts";
import { isoTimestamp } from "../frame/time.ts";

/**
 * Stripe sends times as whole seconds since 1970, so the plain timestamp reading would not fit.
 */
const unixTime: CellType = {
  type: "timestamp",
  // `isoTimestamp` takes milliseconds: 1704067200 becomes 1704067200000 and then
  // "2024-01-01T00:00:00.000Z". A value beyond the range of dates, such as 1e15 seconds, gives
  // null, and so does anything that is not a number, such as the null of an event that has not
  // happened.
  read: (value) => (typeof value === "number" ? isoTimestamp(value * 1_000) : null),
};

/**
 * With no path as fourth argument, a column is read from the property of its own name. This
 * definition is shared by all the lists below, so a change to it reaches every source.
 */
const id = described("id", text, "Unique Stripe identifier.");
/**
 * Part of each list except the invoice lines, which are dated by their service period instead.
 */
const created = described("created", unixTime, "When the object was created.");
/**
 * Left out of subscription items and invoice lines; the parent subscription or invoice has it.
 */
const livemode = described(
  "livemode",
  flag,
  "Whether the object belongs to live mode rather than test mode.",
);
/**
 * The keys are chosen by the account, so they cannot be columns of their own and stay together in
 * one JSON value.
 */
const metadata = described("metadata", json, "Custom keys and values attached to the object.");
/**
 * For objects that contain a price, namely subscription items and invoice lines. The path leads
 * into that price, and `price.product` gives null if the product is an object instead of an id.
 */
const priceIds = [
  described("price_id", text, "Identifier of the price.", "price.id"),
  described("product_id", text, "Identifier of the price's product.", "price.product"),
];
/**
 * The two belong together: an interval of "month" with a count of 3 means one bill every three
 * months. One-time prices have no `recurring` part to read them from.
 */
const priceInterval = [
  described(
    "price_interval",
    text,
    "Recurring billing interval, such as month or year.",
    "price.recurring.interval",
  ),
  described(
    "price_interval_count",
    integer,
    "Number of intervals between two bills.",
    "price.recurring.interval_count",
  ),
];

/**
 * Every customer column is a top-level property of the same name, so none needs a path.
 */
export const customerColumns = [
  id,
  described("email", text, "Customer email address."),
  described("name", text, "Customer name."),
  described("description", text, "Description of the customer."),
  created,
  described("currency", text, "Preferred ISO currency code for the customer."),
  described("delinquent", flag, "Whether the customer's latest invoice is unpaid and past due."),
  livemode,
  metadata,
];

/**
 * Has one row per subscription and therefore no prices or quantities, which are in the rows of its
 * items. The times of cancellation, end and trial are null where they do not apply. The current
 * period is read from the subscription itself, a layout that depends on the API version the
 * connector pins.
 */
export const subscriptionColumns = [
  id,
  described("customer", text, "Identifier of the subscribing customer."),
  described("status", text, "Lifecycle status of the subscription."),
  created,
  described("start_date", unixTime, "When the subscription started."),
  described("current_period_start", unixTime, "Start of the current billing period."),
  described("current_period_end", unixTime, "End of the current billing period."),
  described("cancel_at_period_end", flag, "Whether the subscription ends with the current period."),
  described("canceled_at", unixTime, "When the subscription was canceled."),
  described("ended_at", unixTime, "When the subscription ended."),
  described("trial_start", unixTime, "Start of the trial."),
  described("trial_end", unixTime, "End of the trial."),
  described("currency", text, "ISO currency code used by the subscription."),
  described("collection_method", text, "How payments are collected."),
  livemode,
  metadata,
];

/**
 * An item inside a subscription may lack the `subscription` property; its row then gets the id of
 * the parent, while an item that has its own value keeps it. `price_unit_amount` needs
 * `price_currency` to be read: 1999 is 19.99 in US dollars, but yen have no smaller unit.
 */
export const subscriptionItemColumns = [
  described("subscription", text, "Identifier of the parent subscription."),
  id,
  created,
  described("quantity", integer, "Number of units subscribed to."),
  ...priceIds,
  described(
    "price_unit_amount",
    integer,
    "Price per unit in the currency minor unit, such as cents.",
    "price.unit_amount",
  ),
  described("price_currency", text, "Currency of the price.", "price.currency"),
  ...priceInterval,
  described(
    "price_usage_type",
    text,
    "Whether the price is licensed or metered.",
    "price.recurring.usage_type",
  ),
  metadata,
];

/**
 * Amounts stay integers in the minor unit, so they add up without rounding, but only within one
 * `currency`. `paid_at` lies inside `status_transitions` and is null until the invoice is paid.
 */
export const invoiceColumns = [
  id,
  described("customer", text, "Identifier of the billed customer."),
  described("subscription", text, "Identifier of the subscription that was billed."),
  described("status", text, "Lifecycle status of the invoice."),
  described("number", text, "Invoice number that the customer sees."),
  created,
  described("period_start", unixTime, "Start of the billed period."),
  described("period_end", unixTime, "End of the billed period."),
  described("currency", text, "Currency of the invoice."),
  described(
    "subtotal",
    integer,
    "Invoice subtotal before taxes and discounts, in the currency minor unit.",
  ),
  described("total", integer, "Final invoice total, in the currency minor unit."),
  described("amount_paid", integer, "Amount paid against the invoice, in the currency minor unit."),
  described("amount_due", integer, "Amount still due on the invoice, in the currency minor unit."),
  described("paid_at", unixTime, "When the invoice was paid.", "status_transitions.paid_at"),
  described("billing_reason", text, "Why the invoice was created."),
  livemode,
  metadata,
];

/**
 * `invoice` is the id of the invoice whose list the line was read from, even if the line itself
 * names another one. The period is nested in `period` here, whereas an invoice has its dates at
 * the top level. The line's own `currency` applies to the amounts, so there is no separate price
 * currency.
 */
export const invoiceLineColumns = [
  described("invoice", text, "Identifier of the parent invoice."),
  id,
  described("type", text, "Whether the line stems from a subscription or an invoice item."),
  described("subscription", text, "Identifier of the billed subscription."),
  described("subscription_item", text, "Identifier of the billed subscription item."),
  described("description", text, "Description of the line."),
  described("quantity", integer, "Number of units billed."),
  described("amount", integer, "Line item amount in the currency minor unit."),
  described("currency", text, "Currency of the line."),
  described("proration", flag, "Whether the line is a proration."),
  described("period_start", unixTime, "Start of the service period.", "period.start"),
  described("period_end", unixTime, "End of the service period.", "period.end"),
  ...priceIds,
  described(
    "price_unit_amount",
    integer,
    "Price per unit in the currency minor unit.",
    "price.unit_amount",
  ),
  ...priceInterval,
];

/**
 * Here the price is the object itself, so the paths start at `recurring` and not at
 * `price.recurring`. `product` holds what the item and line tables call `product_id`. `tiers_mode`
 * tells how tiers apply, but the tiers themselves are not a column, so the cost of a tiered price
 * cannot be worked out from this table.
 */
export const priceColumns = [
  id,
  described("product", text, "Identifier of the priced product."),
  described("active", flag, "Whether the price can be used for new purchases."),
  described("currency", text, "Currency of the price."),
  described("unit_amount", integer, "Price per unit in the currency minor unit."),
  described("type", text, "Whether the price is one-time or recurring."),
  described("billing_scheme", text, "Whether the price is per unit or tiered."),
  described(
    "recurring_interval",
    text,
    "Billing interval of a recurring price.",
    "recurring.interval",
  ),
  described(
    "recurring_interval_count",
    integer,
    "Number of intervals between two bills.",
    "recurring.interval_count",
  ),
  described(
    "recurring_usage_type",
    text,
    "Whether the price is licensed or metered.",
    "recurring.usage_type",
  ),
  described("tiers_mode", text, "Whether tiers are graduated or by volume."),
  created,
  livemode,
  metadata,
];

/**
 * `id` is the value to join with `product` of the prices and with `product_id` of subscription
 * items and invoice lines.
 */
export const productColumns = [
  id,
  described("name", text, "Product name that customers see."),
  described("description", text, "Product description that customers see."),
  described("active", flag, "Whether the product can be bought."),
  created,
  livemode,
  metadata,
];
