/** The XML functions of PostgreSQL. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes PostgreSQL functions that build XML values and search them by path. An element name is
 * an SQL identifier, so XMLELEMENT has a bare $1 after NAME, while an XPath expression is a string
 * and gets quotes. The XMLFOREST example yields two elements, city and code; a value without AS
 * must be a column reference, which supplies the name. XPATH returns an array, here with the one
 * text node hello, and an empty array when nothing matches.
 */
export const xmlFunctions: readonly FunctionEntry[] = [
  {
    name: "XMLELEMENT",
    signature: "XMLELEMENT(NAME name[, content, ...]) -> xml",
    description: "Builds an XML element with the given name and content.",
    example: "SELECT XMLELEMENT(NAME city, 'Oslo')",
    snippet: "XMLELEMENT(NAME $1, $2)$0",
  },
  {
    name: "XMLFOREST",
    signature: "XMLFOREST(value [AS name], ...) -> xml",
    description: "Builds a sequence of XML elements, one for each value.",
    example: "SELECT XMLFOREST('Oslo' AS city, 47 AS code)",
    snippet: "XMLFOREST($1)$0",
  },
  {
    name: "XMLCONCAT",
    signature: "XMLCONCAT(xml1, xml2, ...) -> xml",
    description: "Joins XML values into one fragment.",
    example: "SELECT XMLCONCAT('<a/>', '<b/>')",
    snippet: "XMLCONCAT($1, $2)$0",
  },
  {
    name: "XPATH",
    signature: "XPATH(path, xml) -> xml[]",
    description: "Returns the nodes that an XPath expression finds in a document.",
    example: "SELECT XPATH('/a/text()', '<a>hello</a>')",
    snippet: "XPATH('$1', $2)$0",
  },
  {
    name: "XPATH_EXISTS",
    signature: "XPATH_EXISTS(path, xml) -> boolean",
    description: "Tells whether an XPath expression finds any node in a document.",
    example: "SELECT XPATH_EXISTS('/a', '<a>hello</a>')",
    snippet: "XPATH_EXISTS('$1', $2)$0",
  },
];
